/*
 * Holds the fields that stamp dialogs share and the frame around them. The fields keep no values
 * of their own: each hands its parent a whole new look or page choice, from which the dialog
 * builds the spec for `StampShell`. The shell finds out which pages have stamps of that kind,
 * warns of those that would be lost, and holds back its buttons while the drawing is busy or
 * signed without leave to change it. Adding also waits until what is on the sheets is known, as
 * new stamps replace the old ones.
 */
import { usePagePanelStore, useSheetLabels } from "@app/state/panel-stores/hooks";
import { Button } from "@app/widgets/button/Button";
import { ColourPicker } from "@app/widgets/colour-picker/ColourPicker";
import { Swatch } from "@app/widgets/colour-picker/Swatch";
import { chosenSheetsText } from "@app/widgets/dialog-shell/chosenSheetsText";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { CheckRow, Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Notice } from "@app/widgets/notices";
import { Popup } from "@app/widgets/popup/Popup";
import {
  STAMP_FONTS,
  type StampKind,
  type StampPages,
  type StampSpec,
} from "@quorvel/editing/pages/output/stamps/stampSpec";
import { stampPageList } from "@quorvel/editing/pages/output/stamps/stampTexts";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { NumberInput } from "../NumberInput";
import { SignedCheck, useSignedChangeGuard } from "./signedChangeGuard";
import { addStampsCommand, lostStampsText, removeStampsCommand, STAMP_NAMES, stampedPages } from "./stampCommands";
import { closeStampDialog, stampDialog } from "./stampDialog";
import { FONT_LABELS, type StampLookInput } from "./stampLook";

interface LookRowProps {
  readonly look: StampLookInput;
  readonly onChange: (look: StampLookInput) => void;
}

/**
 * Each field copies the look and replaces one part, so the parent can store the result as it
 * comes.
 */
export function LookRow({ look, onChange }: LookRowProps) {
  return (
    <div className="columns look">
      <Field label="Font">
        <Choice
          label="Font"
          value={look.font}
          choices={STAMP_FONTS.map((font) => ({ value: font, label: FONT_LABELS[font] }))}
          onChange={(font) => onChange({ ...look, font })}
        />
      </Field>
      <Field label="Size">
        <NumberInput
          label="Font size"
          value={look.size}
          least={4}
          most={200}
          onChange={(size) => onChange({ ...look, size })}
        />
      </Field>
      <ColourField value={look.colour} onChange={(colour) => onChange({ ...look, colour })} />
      <StampOpacityField value={look.opacity} onChange={(opacity) => onChange({ ...look, opacity })} />
    </div>
  );
}

interface OpacityFieldProps {
  readonly value: number;
  readonly onChange: (percent: number) => void;
}

/**
 * Stands apart from `LookRow` because a picture watermark has an opacity but no font, size or
 * colour. The value is in percent; `stampLook` divides it by 100.
 */
export function StampOpacityField({ value, onChange }: OpacityFieldProps) {
  return (
    <Field label="Opacity %">
      <NumberInput label="Opacity %" value={value} least={0} most={100} onChange={onChange} />
    </Field>
  );
}

interface ColourFieldProps {
  readonly value: string;
  readonly onChange: (colour: string) => void;
}

/**
 * Preview and commit both go to `onChange`, so the stamp takes on a colour while it is still being
 * tried, and closing the popup doesn't bring back the former one.
 */
function ColourField({ value, onChange }: ColourFieldProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  return (
    <div className="field">
      <span aria-hidden="true">Colour</span>
      <Button ref={button} label={`Colour: ${value}`} onClick={() => setIsOpen(!isOpen)}>
        <Swatch colour={value} label={value} />
      </Button>
      {isOpen && (
        <Popup anchor={button} label="Colour" onClose={() => setIsOpen(false)}>
          <ColourPicker label="Colour" value={value} recent={[]} onPreview={onChange} onCommit={onChange} />
        </Popup>
      )}
    </div>
  );
}

interface PagesRowProps {
  readonly pages: Required<StampPages>;
  readonly onChange: (pages: Required<StampPages>) => void;
}

export function PagesRow({ pages, onChange }: PagesRowProps) {
  const labels = useSheetLabels();
  // Worked out anew at each render, so the hint or error follows the typing.
  const { hint, error } = chosenPagesText(pages, labels);
  return (
    <div className="columns">
      <Field label="Pages" hint={hint} error={error}>
        <input
          className="input"
          aria-label="Page range"
          placeholder="All"
          value={pages.range}
          spellCheck={false}
          autoComplete="off"
          onChange={({ target }) => onChange({ ...pages, range: target.value })}
        />
      </Field>
      <Field label="Which">
        <Choice
          label="Odd or even pages"
          value={pages.subset}
          choices={[
            { value: "all", label: "All" },
            { value: "odd", label: "Odd" },
            { value: "even", label: "Even" },
          ]}
          onChange={(subset) => onChange({ ...pages, subset })}
        />
      </Field>
    </div>
  );
}

function chosenPagesText(
  pages: StampPages,
  labels: readonly string[],
): { readonly hint?: string; readonly error?: string } {
  // `stampPageList` throws for a range that it can't read. That is normal while someone types, so
  // it becomes the error of the field instead of breaking the render.
  try {
    return { hint: chosenSheetsText(stampPageList(pages, labels.length, labels), labels) };
  } catch (error) {
    return { error: (error as Error).message };
  }
}

interface StampShellProps {
  /** The stamp as it is chosen now. */
  readonly spec: StampSpec;
  /** What is there already is still being read into the fields. */
  readonly isReading?: boolean;
  readonly children: ReactNode;
}

/** A big drawing takes longer to be read. People choose meanwhile, and what they type isn't held back. */
const PATIENCE_MS = 1000;

/** The frame of the three dialogs: it adds the stamp, and removes those that are there. */
export function StampShell({ spec, isReading = false, children }: StampShellProps) {
  const { kind } = spec;
  const [isLate, setIsLate] = useState(false);
  // Runs once for each opening. After the wait the shell no longer shows itself as reading, though
  // adding stays disabled until the read ends.
  useEffect(() => {
    const late = setTimeout(() => setIsLate(true), PATIENCE_MS);
    return () => clearTimeout(late);
  }, []);
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const guard = useSignedChangeGuard();
  const stamped = useStampedPages(kind);
  // Null means not known yet and an empty list means no stamps. Both hide "Remove" and label the
  // main button "Add".
  const isThere = stamped !== null && stamped.length > 0;
  // With stamps on pages 1 to 5 and pages 1 and 2 chosen, the text tells of 3 other sheets. It is
  // empty when no others are affected or the range can't be read.
  const lost = isThere ? lostStampsText(spec, stamped) : "";
  const [keepsOthers, setKeepsOthers] = useState(false);
  // Null takes the stamps off all sheets. With "Keep those on other sheets" ticked, the chosen
  // pages go along and only those are cleared.
  const remove = () => removeStampsCommand(kind, guard.allow, keepsOthers ? (spec.pages ?? null) : null);
  const closeWhenDone = async (work: Promise<boolean>) => {
    // Fetched before the wait, while this dialog is still the one in front; afterwards another one
    // could be open.
    const closeThis = stampDialog.closerOfThis();
    // Both commands give false when the change didn't go through. The dialog then stays open with
    // its choices.
    if (await work) closeThis();
  };
  // Holds back "Remove" as well as the main button. "Cancel" stays usable.
  const isOff = isBusy || guard.blocked;
  // An empty list is truthy, so a drawing without stamps counts as read. While this is true, the
  // fields may still hold first values, and adding those would replace stamps that the person
  // hasn't seen yet.
  const isUnread = !stamped || isReading;
  return (
    <DialogShell
      title={STAMP_NAMES[kind]}
      onClose={closeStampDialog}
      isReading={isReading && !isLate}
      footer={
        <>
          {isThere && (
            <Button disabled={isOff} onClick={() => void closeWhenDone(remove())}>
              Remove
            </Button>
          )}
          <span className="fill" />
          <Button onClick={closeStampDialog}>Cancel</Button>
          <Button
            kind="primary"
            takesEnter
            disabled={isOff || isUnread}
            busy={isBusy || (isLate && isUnread)}
            onClick={() => void closeWhenDone(addStampsCommand(spec, guard.allow, keepsOthers))}
          >
            {isThere ? "Update" : "Add"}
          </Button>
        </>
      }
    >
      <div className="document-tool">
        {children}
        {lost && !keepsOthers && <Notice tone="warn" text={lost} />}
        {lost && <CheckRow label="Keep those on other sheets" value={keepsOthers} onChange={setKeepsOthers} />}
        <SignedCheck guard={guard} />
      </div>
    </DialogShell>
  );
}

/** Null until it is known: before that nobody could be told what goes. */
function useStampedPages(kind: StampKind): readonly number[] | null {
  const [stamped, setStamped] = useState<readonly number[] | null>(null);
  useEffect(() => {
    // Keeps an answer that arrives after the dialog has closed, or for a former `kind`, from being
    // stored.
    let isShown = true;
    // `stampedPages` gives an empty list when the read fails, so a failure ends the wait too.
    void stampedPages(kind).then((found) => {
      if (isShown) setStamped(found);
    });
    return () => {
      isShown = false;
    };
  }, [kind]);
  return stamped;
}
