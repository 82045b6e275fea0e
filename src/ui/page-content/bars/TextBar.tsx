/*
 * Draws the controls for the style of a text and reports each pick as a partial style with a
 * label. The bar doesn't keep the style: its owner, either ObjectBar or ParagraphEditor, applies
 * the change and passes the new style in. What it does keep is passing state, namely the fonts
 * found for the present text and an address being typed in the link popup.
 */
import { textFacesFor } from "@app/commands/content/edit-commands/editedText";
import { useKeepWhenTypingEnds } from "@app/state/textEditing";
import { ColourInput } from "@app/ui/panels/style/form/ColourInput";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { textStyleFlags } from "@app/widgets/bar-controls/textChoices";
import { Button } from "@app/widgets/button/Button";
import { Choice } from "@app/widgets/field/choices";
import { TypedField } from "@app/widgets/field/TypedField";
import { Popup } from "@app/widgets/popup/Popup";
import { BLACK, parseHexColour, toHexColour } from "@quorvel/core/geometry/colour";
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import type { FaceOffer } from "@quorvel/text/editing/textFaces/faceOffers";
import { useEffect, useRef, useState } from "react";
import { AlignmentButtons } from "../AlignmentButtons";

interface TextBarProps {
  readonly style: TextStyle;
  /** Points of paper for each unit of the text's page: sizes are told in points. */
  readonly userUnit: number;
  readonly text: string;
  readonly multiLine: boolean;
  /** Whether the text can be set in columns; without it there is no such button. */
  readonly vertical?: boolean;
  readonly onChange: (change: Partial<TextStyle>, label: string) => void;
}

const LARGEST_SIZE = 400;
const LINE_SPACINGS = [1, 1.15, 1.2, 1.5, 2];

/**
 * Only picks the choice to show: 1.17 shows as 1.15, which is 0.02 away, and not as 1.2. The text
 * keeps its own spacing until another is picked.
 */
function nearestLineSpacing(value: number): number {
  return LINE_SPACINGS.reduce((best, spacing) => (Math.abs(spacing - value) < Math.abs(best - value) ? spacing : best));
}

/**
 * Takes a decimal comma, so "10,5" gives 10.5. An empty text reads as 0 and letters as NaN; both
 * fail the check and give null, as does a size above 400.
 */
function readSize(text: string): number | null {
  const size = Number(text.trim().replace(",", "."));
  return size > 0 && size <= LARGEST_SIZE ? size : null;
}

/** The font, size, colour and style of a text on the page. */
export function TextBar({ style, userUnit, text, multiLine, vertical, onChange }: TextBarProps) {
  const { colour, align, lineSpacing } = style;
  // The style holds page units and the field shows points. With a userUnit of 2, size 6 shows as
  // 12, and a typed 18 is reported as 9.
  const size = style.size * userUnit;
  // Keyed by the names in textStyleFlags, where `strike` is called `strikeout`; the buttons below
  // turn it back when they report a change.
  const flags = { bold: style.bold, italic: style.italic, underline: style.underline, strikeout: style.strike };
  return (
    <>
      <FontList family={style.family} text={text} onPick={(family) => onChange({ family }, "Font")} />
      <TypedField
        label="Font size"
        title="Font size"
        value={String(Math.round(size * 10) / 10)}
        inputMode="decimal"
        read={readSize}
        onCommit={(typed) => Math.abs(typed - size) > 0.01 && onChange({ size: typed / userUnit }, "Text size")}
      />
      <ColourInput
        label="Text colour"
        value={toHexColour(colour)}
        onPick={(picked) => onChange({ colour: parseHexColour(picked) ?? BLACK }, "Text colour")}
      />
      {textStyleFlags.map(({ key, label, icon }) => (
        <BarButton
          key={key}
          icon={icon}
          label={label}
          pressed={flags[key]}
          onClick={() => onChange({ [key === "strikeout" ? "strike" : key]: !flags[key] }, label)}
        />
      ))}
      <AlignmentButtons value={align} onChange={(picked) => onChange({ align: picked }, "Alignment")} />
      {multiLine && (
        <Choice
          label="Line spacing"
          value={nearestLineSpacing(lineSpacing)}
          choices={LINE_SPACINGS.map((value) => ({ value, label: String(value) }))}
          onChange={(picked) => onChange({ lineSpacing: picked }, "Line spacing")}
        />
      )}
      <LinkButton link={style.link} onChange={onChange} />
      {vertical !== undefined && (
        <BarButton
          icon="verticalText"
          label="Vertical text"
          pressed={style.vertical === true}
          disabled={!vertical}
          onClick={() => onChange({ vertical: style.vertical ? undefined : true }, "Vertical text")}
        />
      )}
    </>
  );
}

/**
 * The ids of fonts can carry their source in front; it is cut off where an id must serve as a
 * label.
 */
const withoutSource = (family: string) => family.replace(/^(std|doc):/, "");

interface FontListProps {
  readonly family: string;
  readonly text: string;
  readonly onPick: (family: string) => void;
}

function FontList({ family, text, onPick }: FontListProps) {
  const faces = useFaces(text);
  // Missing until the first lookup has answered, or when the font is not among those offered. The
  // list then gets an extra option for it, or the select would have none that matches its value.
  const current = faces.find(({ id }) => id === family);
  const rows = (source: FaceOffer["source"]) =>
    faces
      .filter((face) => face.source === source)
      .map(({ id, label, canShow }) => {
        // The font in use stays enabled even if it lacks letters, since it is the one selected.
        const isMissing = !canShow && id !== family;
        return (
          <option
            key={id}
            value={id}
            disabled={isMissing}
            title={isMissing ? "Missing some of these letters" : undefined}
          >
            {label}
          </option>
        );
      });
  const own = rows("document");
  return (
    <select
      className="input font-list"
      aria-label="Font"
      title={`Font: ${current?.label ?? withoutSource(family)}`}
      value={family}
      onChange={(event) => onPick(event.target.value)}
    >
      {!current && <option value={family}>{withoutSource(family)}</option>}
      {rows("standard")}
      {own.length > 0 && <optgroup label="In this file">{own}</optgroup>}
    </select>
  );
}

const PAUSE_MS = 250;

/** Looked up in a pause of typing. */
function useFaces(text: string): readonly FaceOffer[] {
  const [faces, setFaces] = useState<readonly FaceOffer[]>([]);
  const isFirst = useRef(true);
  useEffect(() => {
    // Belongs to one run of the effect. A slow answer for an earlier text finds it false and can't
    // replace the fonts of a later one.
    let isLatest = true;
    const look = () =>
      void textFacesFor(text).then(
        (found) => isLatest && setFaces(found),
        () => {}, // the list keeps what it has
      );
    // The first lookup does not wait, so the list fills soon after the bar shows. Later ones start
    // when the text has stood still for 250 ms, as each change clears the timer before it.
    const timer = setTimeout(look, isFirst.current ? 0 : PAUSE_MS);
    isFirst.current = false;
    return () => {
      isLatest = false;
      clearTimeout(timer);
    };
  }, [text]);
  return faces;
}

interface LinkButtonProps extends Pick<TextBarProps, "onChange"> {
  readonly link: string | null;
}

function LinkButton({ link, onChange }: LinkButtonProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  const [typed, setTyped] = useState(link ?? "");
  /** An editor that ends with its drawing leaves this field, which takes the address, too. */
  const isTaken = useRef(false);
  // Each opening starts from the link the text has now and clears isTaken, so an address can be
  // set again.
  const toggle = () => {
    isTaken.current = false;
    setTyped(link ?? "");
    setIsOpen(!isOpen);
  };
  const set = () => {
    // Several ways lead here: Enter, the button, leaving the field and the end of typing. The flag
    // lets the first through and stops the rest until the popup is toggled again. A blank address
    // is ignored and does not remove the link.
    if (typed.trim() === "" || isTaken.current) return;
    isTaken.current = true;
    setIsOpen(false);
    onChange({ link: typed.trim() }, "Add link");
  };
  const remove = () => {
    setIsOpen(false);
    onChange({ link: null }, "Remove link");
  };
  // Active only while the popup is open with an address that differs from the present link, so an
  // untouched field reports no change.
  useKeepWhenTypingEnds(isOpen && typed !== (link ?? ""), set, "ends");
  return (
    <>
      <BarButton
        ref={button}
        icon="link"
        label={link ? "Link" : "Add link"}
        pressed={link !== null || isOpen}
        onClick={toggle}
      />
      {isOpen && (
        <Popup anchor={button} label="Link" onClose={() => setIsOpen(false)} className="text-link">
          <input
            className="input"
            aria-label="Web address"
            placeholder="https://"
            value={typed}
            spellCheck={false}
            autoComplete="off"
            onChange={(event) => setTyped(event.target.value)}
            onBlur={({ currentTarget, relatedTarget }) => {
              // Moving on to a button of the popup is not leaving it; otherwise a press on "Remove
              // link" would set the typed address first. When nothing takes the focus,
              // relatedTarget is null, `contains` gives false and the address is set.
              const isStillThere = currentTarget.closest(".text-link")?.contains(relatedTarget);
              if (!isStillThere && typed !== (link ?? "")) set();
            }}
            onKeyDown={(event) => {
              // Enter during composing only confirms what the input method offers.
              if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
              event.preventDefault();
              set();
            }}
          />
          <Button disabled={typed.trim() === ""} onClick={set}>
            Set link
          </Button>
          {link && <Button onClick={remove}>Remove link</Button>}
        </Popup>
      )}
    </>
  );
}
