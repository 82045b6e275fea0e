/*
 * Draws the settings of the current tool: its name and shortcut, then its subject and style form,
 * and for tools that measure also snapping and label units. What is shown comes from the app store
 * through hooks, apart from the custom stamps, which have a subscription of their own. Edits leave
 * through functions such as setToolStyle, setSubject and chooseToolUnits, so the components here
 * keep no local state and simply render again when the store changes.
 */
import { precisionOptions } from "@app/commands/measuring/precisionOptions";
import { setSnapModes, setToolStyle } from "@app/commands/tool-choice/chooseTool";
import { toolsById } from "@app/commands/tool-choice/ribbonTabs";
import { stampStatuses } from "@app/commands/tool-choice/styleOffers";
import { chosenLabelUnits } from "@app/model/measuring/quantity-units/labelUnits";
import {
  isFractionPrecision,
  precisionForUnits,
  switchPrecisionStyle,
  toImperialPrecision,
} from "@app/model/measuring/rules/precisionChoices";
import { builtInStamps, DYNAMIC_STAMP_PREFIX, stampById, unsignedSealStamp } from "@app/model/stamps/builtInStamps";
import { customStamps, onCustomStampsChange } from "@app/model/stamps/customStamps";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { applyToolToEngine } from "@app/state/engine-access/engineCommands";
import { chooseToolUnits } from "@app/state/labelUnits";
import { useShortcutHints } from "@app/ui/menus/commands/shortcuts";
import { CheckRow, Choice } from "@app/widgets/field/choices";
import { FieldRow } from "@app/widgets/field/FieldRow";
import { KeyCaps, Pill } from "@app/widgets/status";
import { type LabelUnitChoice, labelUnitChoices } from "@quorvel/measure/geometry/labels";
import { useSyncExternalStore } from "react";
import { StyleForm } from "../form/StyleForm";
import { shownToolFields, toolHatch, toolTextBox } from "./toolFields";

/** What the tools without a style are for. */
const hints: { readonly [tool in ToolKind]?: string } = {
  select: "Pick a tool or select a markup.",
  pan: "Drag to move the sheet.",
  eraser: "Press or drag over markups to delete them.",
};

/** How the current tool draws. */
export function ToolPropertiesPanel() {
  const tool = useAppStore((state) => state.tool);
  const style = useAppStore((state) => state.style);
  const { key: keyOf } = useShortcutHints();
  // Taking fields from the result throws if the tool has no entry, so toolsById must hold each
  // tool that can be current, including those that only show a hint.
  const { label, measure } = toolsById.get(tool)!;
  const hint = hints[tool];
  // Tools with a hint stop here, with no subject, style or measuring fields. The hooks stand above
  // this return because React needs the same hooks in the same order on each render.
  if (hint) {
    return (
      <>
        <h2>{label}</h2>
        <p className="quiet">{hint}</p>
      </>
    );
  }
  const key = keyOf(`tool:${tool}`);
  // Calibrate gets a sentence in place of subject and style, but still shows the measuring fields
  // if its entry has `measure`. The form is keyed by tool, so a change of tool mounts a new one
  // and nothing half typed carries over.
  return (
    <>
      <h2>
        {label} tool {key && <KeyCaps keys={key} />}
      </h2>
      {tool === "calibrate" ? (
        <p className="quiet">Draw along a known length.</p>
      ) : (
        <>
          <SubjectFields tool={tool} label={label} />
          <StyleForm
            key={tool}
            style={style}
            onChange={setToolStyle}
            shown={shownToolFields(tool, style)}
            textBox={toolTextBox(tool, style, setToolStyle)}
            hatch={toolHatch(tool, style, setToolStyle)}
          />
        </>
      )}
      {measure && <MeasuringFields />}
    </>
  );
}

/**
 * The store is written first: applyToolToEngine gets no arguments, so it can't learn the new
 * subject from this call. A subject set by hand also ends the link to the active saved tool.
 */
function setSubject(subject: string): void {
  appStore.set({ subject, activeSavedTool: null });
  applyToolToEngine();
}

/**
 * The text input and the stamp list both write the same `subject`. For stamps it is either a plain
 * status or DYNAMIC_STAMP_PREFIX followed by a stamp id.
 */
function SubjectFields({ tool, label }: { readonly tool: ToolKind; readonly label: string }) {
  const subject = useAppStore((state) => state.subject);
  // React compares the snapshots that customStamps returns, so it must give the same array until
  // the stamps change. A new array on each call would make React render without end.
  const stamps = [...builtInStamps, unsignedSealStamp, ...useSyncExternalStore(onCustomStampsChange, customStamps)];
  // Any other subject, such as free text from the input, makes the list show the first status,
  // though the subject itself stays as typed.
  const isStampText = stampStatuses.includes(subject) || subject.startsWith(DYNAMIC_STAMP_PREFIX);
  return (
    <section>
      <FieldRow label="Subject">
        <input
          className="input"
          aria-label="Subject"
          placeholder={label}
          autoComplete="off"
          value={stampById(subject)?.label ?? subject}
          onChange={(event) => setSubject(event.target.value)}
        />
      </FieldRow>
      {tool === "stamp" && (
        <FieldRow label="Stamp text">
          <select
            className="input"
            aria-label="Stamp text"
            value={isStampText ? subject : stampStatuses[0]}
            onChange={(event) => setSubject(event.target.value)}
          >
            {stampStatuses.map((status) => (
              <option key={status}>{status}</option>
            ))}
            <optgroup label="Dynamic (name, date, time)">
              {stamps.map((stamp) => (
                <option key={stamp.id} value={`${DYNAMIC_STAMP_PREFIX}${stamp.id}`}>
                  {stamp.label}
                </option>
              ))}
            </optgroup>
          </select>
        </FieldRow>
      )}
    </section>
  );
}

/**
 * The stored precision is refitted to the new units in the same change, so the two don't disagree
 * in between. "both" keeps the precision as it is. `unitsChosen` marks the units as picked by
 * hand, which chosenLabelUnits is told when the fields are drawn.
 */
function chooseLabelUnits(units: LabelUnitChoice): void {
  const { precision } = appStore.get().measure;
  const fitted = units === "both" ? precision : precisionForUnits(precision, units, "m");
  chooseToolUnits({ units, unitsChosen: true, precision: fitted });
}

function MeasuringFields() {
  const measure = useAppStore((state) => state.measure);
  // Undefined on a page without a scale.
  const worldUnit = useAppStore(({ scales, page }) => scales[page]?.worldUnit);
  const units = chosenLabelUnits({ units: measure.units, unitsChosen: measure.unitsChosen === true }, worldUnit);
  // Converted for display only: the stored precision stays as it is until somebody picks a
  // precision or switches fractions, and both of those start from this converted value.
  const precision = toImperialPrecision(measure.precision, units);
  const takesFractions = units === "imperial" || units === "in" || units === "both";
  return (
    <section>
      <SnapSet />
      <h3>Labels</h3>
      <FieldRow label="Units">
        <Choice<LabelUnitChoice> label="Units" value={units} choices={labelUnitChoices} onChange={chooseLabelUnits} />
      </FieldRow>
      <FieldRow label="Precision">
        <Choice
          label="Precision"
          value={precision}
          choices={precisionOptions(units, precision)}
          onChange={(chosen) => chooseToolUnits({ precision: chosen })}
        />
      </FieldRow>
      {takesFractions && (
        <span title="Inches in fractions; off for decimal inches">
          <CheckRow
            label="Fractions"
            value={isFractionPrecision(precision, units)}
            onChange={(isOn) => chooseToolUnits({ precision: switchPrecisionStyle(isOn, precision, units) })}
          />
        </span>
      )}
    </section>
  );
}

/**
 * The keys are the members of `snap` in the store, and their order here is the order of the
 * buttons.
 */
const snapNames = {
  endpoint: "Endpoint",
  midpoint: "Midpoint",
  intersection: "Intersection",
  online: "On line",
} as const;

/** What the pointer is drawn to while people measure. */
function SnapSet() {
  const snap = useAppStore((state) => state.snap);
  // Object.keys is typed as plain strings. The cast holds because snapNames is a literal with just
  // these keys.
  const modes = Object.keys(snapNames) as (keyof typeof snapNames)[];
  // A click sends only its own mode, reversed: with endpoint on, it sends { endpoint: false }.
  return (
    <FieldRow label="Snap to">
      {/* biome-ignore lint/a11y/useSemanticElements: a group of buttons, not of fields */}
      <span className="chips" role="group" aria-label="Snap to">
        {modes.map((mode) => (
          <Pill
            key={mode}
            text={snapNames[mode]}
            pressed={snap[mode]}
            onClick={() => setSnapModes({ [mode]: !snap[mode] })}
          />
        ))}
      </span>
    </FieldRow>
  );
}
