/*
 * Inserts empty pages before or after chosen ones. The size comes from the first chosen page, from
 * a known paper with an orientation, or from typed measures, and is worked out in points on each
 * render. The count is kept as typed text and read strictly. Size, count and range must all be
 * valid before the button works, and its caption tells how many pages will be made.
 */
import { insertBlank } from "@app/commands/pages/pageOrder";
import { sizeWithDecimalPoint } from "@app/model/measuring/quantity-units/typedNumbers";
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { closePageDialog } from "@app/widgets/dialog-shell/closePageDialog";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { usePageRangeText } from "@app/widgets/dialog-shell/PageRangeField";
import { Choice, Segments } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import type { Size } from "@quorvel/core/geometry/geometry";
import type { PageNumber } from "@quorvel/core/pageCounting";
import {
  fromPoints,
  matchPaperSize,
  orient,
  PAPER_SIZES,
  type PaperUnit,
  toPoints,
  validPageSize,
} from "@quorvel/editing/pages/frame/pageSizes";
import { useState } from "react";
import { InsertPlace } from "./InsertPlace";

const MOST_PAGES = 500;
/**
 * These must match the group names in PAPER_SIZES: a paper of another group would not be listed.
 */
const GROUPS = ["ISO", "ANSI", "Architectural", "Office"] as const;
/**
 * Both stand beside paper ids in the same select, so no paper may use them as its id.
 */
const SAME = "same";
const CUSTOM = "custom";
/** ISO A3, in points. */
const USUAL_SIZE: Size = { width: 1190.55, height: 841.89 };

interface InsertBlankDialogProps {
  readonly pages: readonly PageNumber[];
  readonly where: "before" | "after";
}

export function InsertBlankDialog({ pages, where: firstWhere }: InsertBlankDialogProps) {
  const range = usePageRangeText(pages);
  // The page whose size is offered as the default. With no pages given it is page 1, and in a
  // drawing without pages it is undefined.
  const reference = useAppStore(({ doc }) => doc.pages[(pages[0] ?? 1) - 1]);
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const [paper, setPaper] = useState(SAME);
  const [countTyped, setCountTyped] = useState("1");
  const [where, setWhere] = useState(firstWhere);
  // Read once when the dialog opens, so a later choice isn't overwritten. A square page counts as
  // portrait.
  const [orientation, setOrientation] = useState<"portrait" | "landscape">(() =>
    reference && reference.width > reference.height ? "landscape" : "portrait",
  );
  // Called whatever the paper is, as a hook must be. The typed measures therefore survive a switch
  // to another paper and back.
  const custom = useCustomSize(reference ?? USUAL_SIZE);

  // Digits alone are let through, so "1.5", "-2" and "1e3" become 0 and fail the check below.
  const count = /^\d+$/.test(countTyped.trim()) ? Number(countTyped) : 0;
  const isCountValid = count >= 1 && count <= MOST_PAGES;
  const size = sizeOf();
  const isSizeValid = size !== null && validPageSize(size.width, size.height);
  // The blanks are counted for each chosen page: 2 at 3 pages makes 6. While the range is empty it
  // counts as one page, and the button is disabled anyway.
  const made = isCountValid ? countText(count * Math.max(1, range.pages.length), "page") : "";
  const insert = () => {
    if (size) void insertBlank(range.pages, where, count, size).then((isDone) => isDone && closePageDialog());
  };

  // Null when there is nothing to measure. That disables the button without the error under the
  // field, which is for a size that is known but out of bounds.
  function sizeOf(): Size | null {
    if (paper === SAME) return reference ? { width: reference.width, height: reference.height } : null;
    if (paper === CUSTOM) return custom.size;
    const known = PAPER_SIZES.find(({ id }) => id === paper);
    // Papers are listed in one direction, and orient turns them to the chosen one.
    return known ? orient(known, orientation) : null;
  }

  const known = reference && matchPaperSize(reference.width, reference.height);
  // Labels are counted from 0 and page numbers from 1, so page 3 has the label at 2.
  const referenceLabel = range.labels[(reference?.number ?? 1) - 1] ?? "1";
  return (
    <DialogShell
      title="Insert blank pages"
      onClose={closePageDialog}
      footer={
        <DialogButtons
          onCancel={closePageDialog}
          busy={isBusy}
          disabled={!isSizeValid || !isCountValid || range.pages.length === 0}
          onClick={insert}
        >
          Insert {made}
        </DialogButtons>
      }
    >
      <Field
        label="Size"
        error={size && !isSizeValid ? "A page must be between 1 mm and 5 m on each side." : undefined}
      >
        <select className="input" value={paper} onChange={(event) => setPaper(event.target.value)}>
          <option value={SAME}>{`Same as page ${referenceLabel}${known ? ` (${known.size.label})` : ""}`}</option>
          {GROUPS.map((group) => (
            <optgroup key={group} label={group}>
              {PAPER_SIZES.filter((candidate) => candidate.group === group).map(({ id, label }) => (
                <option key={id} value={id}>
                  {label}
                </option>
              ))}
            </optgroup>
          ))}
          <option value={CUSTOM}>Custom</option>
        </select>
      </Field>
      {paper !== SAME && paper !== CUSTOM && (
        <Segments
          label="Orientation"
          value={orientation}
          onChange={setOrientation}
          choices={[
            { value: "portrait", label: "Portrait" },
            { value: "landscape", label: "Landscape" },
          ]}
        />
      )}
      {paper === CUSTOM && custom.fields}
      <Field label="How many" error={isCountValid ? undefined : `Type a whole number from 1 to ${MOST_PAGES}.`}>
        <input
          className="input"
          inputMode="numeric"
          value={countTyped}
          onChange={(event) => setCountTyped(event.target.value)}
        />
      </Field>
      <InsertPlace where={where} onChange={setWhere} labels={{ before: "Before", after: "After" }} range={range} />
    </DialogShell>
  );
}

/** Width and height as they are typed, in millimetres or inches. */
function useCustomSize(start: Size) {
  const [unit, setUnit] = useState<PaperUnit>("mm");
  const [typed, setTyped] = useState(() => ({
    width: shortText(fromPoints(start.width, "mm"), 1),
    height: shortText(fromPoints(start.height, "mm"), 1),
  }));
  // An empty reading has to become NaN, since Number would make it 0. NaN then fails the size
  // check and marks the text as unread for a change of unit.
  const read = (text: string) => toPoints(Number(sizeWithDecimalPoint(text) || Number.NaN), unit);
  const size = { width: read(typed.width), height: read(typed.height) };
  const changeUnit = (next: PaperUnit) => {
    // Keeps the length and changes the number: 420 mm becomes 16.54 in. Unreadable text is left
    // for the person to finish.
    const convert = (points: number, text: string) =>
      Number.isFinite(points) ? shortText(fromPoints(points, next), 2) : text;
    // The size was read in this render with the old unit, so both sides are converted from the
    // right points although the unit changes along with them.
    setTyped({ width: convert(size.width, typed.width), height: convert(size.height, typed.height) });
    setUnit(next);
  };
  // Called as a function and not used as a component: a component made anew on each render would
  // remount its input and lose the focus at every key.
  const field = (side: "width" | "height", label: string) => (
    <Field label={label}>
      <input
        className="input"
        inputMode="decimal"
        value={typed[side]}
        onChange={(event) => setTyped({ ...typed, [side]: event.target.value })}
      />
    </Field>
  );
  const fields = (
    <>
      {field("width", "Width")}
      {field("height", "Height")}
      <Choice
        label="Unit"
        value={unit}
        onChange={changeUnit}
        choices={[
          { value: "mm", label: "mm" },
          { value: "in", label: "in" },
        ]}
      />
    </>
  );
  return { size, fields };
}

/** Without zeros at the end, and never "-0". */
function shortText(value: number, decimals: number): string {
  // toFixed pads, and Number takes the padding off: 420 with one decimal goes through "420.0" to
  // "420". NaN would come out as text, so callers check for it first.
  return String(Number(value.toFixed(decimals)) + 0);
}
