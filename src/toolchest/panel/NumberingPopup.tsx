/*
 * Edits the numbering of one saved tool in a popup. The fields live as typed text in one state
 * object, and each render reads a numbering from that text, which feeds both the preview of the
 * first tag and the save. Saving, restarting the count and switching numbering off each do their
 * work and then close the popup. Leaving the popup after a change saves as well.
 */
import type { NumberingSettings as ToolSequence } from "@app/model/count-numbering/numbering";
import {
  countNumberText,
  defaultNumbering,
  type NumberingStyle,
  readNumbering,
} from "@app/model/count-numbering/numbering";
import type { SavedTool } from "@app/model/saved-tools/savedTool";
import { Button } from "@app/widgets/button/Button";
import { CheckRow, Choice, type FieldChoice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Form } from "@app/widgets/field/Form";
import { Popup, type PopupAnchor } from "@app/widgets/popup/Popup";
import { useState } from "react";
import { restartToolCounter, setToolSequence } from "../using-tools/toolEdits";

/**
 * Only the "Number" style shows the digits field. Digits typed before another style is chosen stay
 * in the state and are still handed to `readNumbering`.
 */
const STYLES: readonly FieldChoice<NumberingStyle>[] = [
  { value: "Number", label: "1, 2, 3" },
  { value: "LetterBig", label: "A, B, C" },
  { value: "LetterSmall", label: "a, b, c" },
  { value: "RomanBig", label: "I, II, III" },
  { value: "RomanSmall", label: "i, ii, iii" },
  { value: "None", label: "No number" },
];

const RESETS: readonly FieldChoice<ToolSequence["reset"]>[] = [
  { value: "Document", label: "Each document" },
  { value: "Page", label: "Each page" },
];

interface NumberingPopupProps {
  readonly tool: SavedTool;
  readonly anchor: PopupAnchor;
  readonly onClose: () => void;
}

/** How a tool numbers what it places. */
export function NumberingPopup({ tool, anchor, onClose }: NumberingPopupProps) {
  const { id, sequence } = tool;
  // The initialiser runs on the first render only, so `present` stays one and the same object
  // while the popup is open, and `typed === present` tells that nothing was touched. Numbers are
  // turned into text because an input may be empty or half typed for a while.
  const [present] = useState(() => {
    const { start, increment, digits, ...rest } = sequence ?? defaultNumbering;
    return { ...rest, start: String(start), increment: String(increment), digits: String(digits) };
  });
  const [typed, setTyped] = useState(present);
  // Each change makes a new object, so typing a character and deleting it again still counts as
  // touched. Leaving then calls `save`, which compares the values themselves.
  const change = (fields: Partial<typeof typed>) => setTyped({ ...typed, ...fields });
  // The same rules as for stored numberings: what can't be read gets its usual value.
  const numbering = readNumbering({ ...typed, enabled: true })!;
  // `inputMode` only suggests a keyboard and doesn't keep letters out, so a number field can hold
  // any text up to 8 characters; `readNumbering` has to cope with it.
  const text = (name: "prefix" | "suffix" | "start" | "increment" | "digits", label: string, isNumber = true) => (
    <Field label={label}>
      <input
        className="input"
        value={typed[name]}
        maxLength={isNumber ? 8 : 24}
        inputMode={isNumber ? "numeric" : undefined}
        onChange={({ target }) => change({ [name]: target.value })}
      />
    </Field>
  );
  // Gives back a handler instead of doing the work at once, so it can be called while rendering.
  const end = (work: () => void) => () => {
    work();
    onClose();
  };
  const save = end(() => {
    // Saving it anew would begin the count again.
    if (!isSameNumbering(numbering, sequence)) setToolSequence(id, numbering);
  });
  return (
    <Popup
      anchor={anchor}
      label="Numbering"
      onClose={onClose}
      onLeave={typed === present ? undefined : save}
      outlivesDrawing
      className="chest-popup"
    >
      <Form onSubmit={save}>
        <div className="columns">
          {text("prefix", "Prefix", false)}
          {text("suffix", "Suffix", false)}
          {text("start", "Start")}
          {text("increment", "Step")}
          <Field label="Style">
            <Choice label="Style" value={typed.style} choices={STYLES} onChange={(style) => change({ style })} />
          </Field>
          {typed.style === "Number" && text("digits", "Digits")}
        </div>
        <Field label="Start again">
          <Choice label="Start again" value={typed.reset} choices={RESETS} onChange={(reset) => change({ reset })} />
        </Field>
        <CheckRow
          label="Renumber after a delete"
          value={typed.renumber !== false}
          onChange={(isOn) => change({ renumber: isOn ? undefined : false })}
        />
        <p className="quiet">First tag: {countNumberText(numbering, numbering.start) || "none"}</p>
        <footer>
          {sequence && <Button onClick={end(() => restartToolCounter(id))}>Restart</Button>}
          {sequence && <Button onClick={end(() => setToolSequence(id, null))}>Off</Button>}
          <Button kind="primary" submits>
            Save
          </Button>
        </footer>
      </Form>
    </Popup>
  );
}

/**
 * A tool without a sequence is never the same, so pressing Save on the untouched defaults still
 * stores them.
 */
function isSameNumbering(a: ToolSequence, b: ToolSequence | undefined): boolean {
  // The defaults supply the names to compare. `renumber` is added by hand so that it counts even
  // if the defaults leave it out; were it there twice, it would merely be compared twice.
  const names = [...Object.keys(defaultNumbering), "renumber"] as (keyof ToolSequence)[];
  return b !== undefined && names.every((name) => a[name] === b[name]);
}
