/*
 * Renders the dialog in which a person makes a dynamic stamp or changes one of their own, with a
 * preview under the fields. The values sit in one state object: the inputs merge their parts into
 * it, and both the preview and the save read from it. Only a stamp that the store took in is
 * passed on to the parent, which then closes the dialog. The field buttons write into the textarea
 * through the browser, so their text comes back by the ordinary change event.
 */
import { MAX_CUSTOM_STAMPS, putCustomStamp } from "@app/model/stamps/customStamps";
import { dateLocale } from "@app/model/stamps/dateLocale";
import { dateFormatChoices, timeFormatChoices } from "@app/model/stamps/datePatterns";
import { type DynamicStamp, fillDynamicStamp, stampColours, stampFrames } from "@app/model/stamps/dynamicStamp";
import { STAMP_FIELDS } from "@app/model/stamps/stampText";
import { showToast } from "@app/state/app-store/toasts";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { Button } from "@app/widgets/button/Button";
import { Swatch } from "@app/widgets/colour-picker/Swatch";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Choice, Segments } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { cleanStampText } from "@quorvel/annotations/model/data-records/filledStamp";
import { useRef, useState } from "react";
import { StampFormatField } from "./StampFormatField";

/**
 * No colour is named here, so CSS draws the border in the text colour that the preview sets beside
 * it. A double border needs at least 3px to show two lines with a gap, hence the greater width.
 */
const BORDERS: { readonly [frame in StampFields["frame"]]: string } = {
  none: "none",
  single: "2px solid",
  dashed: "2px dashed",
  double: "3px double",
};

const MAX_NAME = 40;
const MAX_TEMPLATE = 400;

/**
 * A new stamp begins with these. The empty name keeps the save button disabled until one is typed,
 * and the empty formats follow the system.
 */
const NEW_STAMP: StampFields = {
  label: "",
  template: "{status}\nBy {name}\n{datetime}",
  status: "",
  colour: stampColours[0]!,
  frame: "double",
  dateFormat: "",
  timeFormat: "",
};

interface DynamicStampEditorProps {
  /** Null for a new one. */
  readonly stamp: DynamicStamp | null;
  readonly onClose: () => void;
  readonly onSaved: (stamp: DynamicStamp) => void;
}

export function DynamicStampEditor({ stamp, onClose, onSaved }: DynamicStampEditorProps) {
  // The defaults come first, so that an edited stamp's own values win and a format it lacks is
  // still a string. This is read on the first render only: another stamp in the prop would not
  // replace what is typed.
  const [fields, setFields] = useState<StampFields>({ ...NEW_STAMP, ...stamp });
  const text = useRef<HTMLTextAreaElement>(null);
  // Merges into the newest state rather than the rendered one, so that two changes before the next
  // render both survive.
  const change = (changed: Partial<StampFields>) => setFields((before) => ({ ...before, ...changed }));
  const { label, template, status, colour, frame, dateFormat, timeFormat } = fields;
  // The name and the template must both have something left after cleaning. The status may stay
  // empty, since saving fills it from the name.
  const canSave = cleanStampText(label, MAX_NAME) !== "" && cleanStampText(template, MAX_TEMPLATE, true) !== "";

  const save = () => {
    // An edited stamp goes in under its own id and so replaces the old one. A blank status takes
    // the name: "Site visit" without a status is saved with the status "Site visit".
    const saved = putCustomStamp({ ...(stamp && { id: stamp.id }), ...fields, status: status.trim() || label });
    if (saved) onSaved(saved);
    else showToast(`The stamp list is full (${MAX_CUSTOM_STAMPS}).`, "error");
  };
  const insert = (field: string) => {
    const area = text.current!;
    // The click moved the focus to the button, but the command below writes where the focus is.
    // The textarea has kept its selection meanwhile.
    area.focus();
    const { selectionStart: start, selectionEnd: end, value } = area;
    const inserted = `{${field}}`;
    // Selected text is replaced, so it does not count. At 398 characters with none selected,
    // {name} would make 404 and is left out whole; with six selected the length stays 398 and it
    // goes in.
    if (value.length - (end - start) + inserted.length > MAX_TEMPLATE) return;
    // The browser's own command, so that its undo knows of it.
    document.execCommand("insertText", false, inserted);
  };
  return (
    <DialogShell
      title="Dynamic stamp"
      onClose={onClose}
      outlivesDrawing
      footer={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button kind="primary" disabled={!canSave} onClick={save}>
            Save stamp
          </Button>
        </>
      }
    >
      <Field label="Name">
        <input
          className="input"
          aria-label="Stamp name"
          maxLength={MAX_NAME}
          placeholder="Site visit"
          autoComplete="off"
          value={label}
          onChange={(event) => change({ label: event.target.value })}
        />
      </Field>
      <Field label="Text">
        <textarea
          ref={text}
          className="input stamp-template"
          aria-label="Stamp template"
          rows={4}
          maxLength={MAX_TEMPLATE}
          value={template}
          onChange={(event) => change({ template: event.target.value })}
        />
      </Field>
      {/* biome-ignore lint/a11y/useSemanticElements: a group of buttons, not of fields */}
      <div className="stamp-actions" role="group" aria-label="Insert a field">
        {STAMP_FIELDS.map((field) => (
          <Button key={field} onClick={() => insert(field)}>
            {`{${field}}`}
          </Button>
        ))}
      </div>
      <div className="stamp-formats">
        <StampFormatField
          id="stamp-date-format"
          label="Date format"
          pattern={dateFormat}
          presets={dateFormatChoices}
          onChange={(pattern) => change({ dateFormat: pattern })}
          hint="Letters: DD day, MM month, YYYY year, MMM Nov, [text] kept as typed"
        />
        <StampFormatField
          id="stamp-time-format"
          label="Time format"
          pattern={timeFormat}
          presets={timeFormatChoices}
          onChange={(pattern) => change({ timeFormat: pattern })}
          hint="Letters: HH hour (24), hh or h (12), mm minutes, A AM or PM"
        />
      </div>
      <Field label="Status">
        <input
          className="input"
          aria-label="Stamp status"
          maxLength={MAX_NAME}
          placeholder={label.trim() || "Approved"}
          autoComplete="off"
          value={status}
          onChange={(event) => change({ status: event.target.value })}
        />
      </Field>
      <div className="field stamp-colours">
        <span>Colour</span>
        <Segments
          label="Colour"
          value={colour}
          choices={stampColours.map((value) => ({
            value,
            label: value,
            face: <Swatch colour={value} label={value} />,
          }))}
          onChange={(chosen) => change({ colour: chosen })}
        />
      </div>
      <Field label="Border">
        <Choice
          label="Stamp border"
          value={frame}
          choices={stampFrames}
          onChange={(chosen) => change({ frame: chosen })}
        />
      </Field>
      <StampPreview fields={{ ...fields, status: status.trim() || label.trim() || "Approved" }} />
    </DialogShell>
  );
}

/** What a stamp is made of while it is edited. */
type StampFields = Required<Omit<DynamicStamp, "id" | "builtin" | "seal">>;

/** The stamp as it would be placed now. */
function StampPreview({ fields }: { readonly fields: StampFields }) {
  const name = useAppStore(({ author }) => author);
  const stamp = { ...fields, id: "", builtin: false };
  // The time is read at each render, so the preview moves on when something changes and not by a
  // clock of its own. The page is 1 here, whatever page the stamp will go on.
  const { lines } = fillDynamicStamp(stamp, { name, now: new Date(), locale: dateLocale(), page: 1 });
  return (
    <section className="stamp-preview" aria-label="Preview">
      <div style={{ color: fields.colour, border: BORDERS[fields.frame] }}>
        {lines.map((line, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines have nothing but their place
          <p key={place}>{line}</p>
        ))}
      </div>
    </section>
  );
}
