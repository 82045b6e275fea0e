/*
 * Works out a drawing scale from a line on the sheet and the real length typed for it, then
 * applies it to a page or viewport, or just compares it with a second line. The line lives in the
 * app store, the typed text and the viewport in the measure store, and the card's own choices in
 * local state. Each render derives the scale and the notices from these, so nothing derived can go
 * stale. `submit` either notes a reading or applies the scale, and both ways end by forgetting the
 * line.
 */
import "./calibration.css";
import { choosePageScale, choosePrecision, chooseUnits } from "@app/commands/measuring/measuringChoices";
import { calibrationPrecisionChange } from "@app/commands/measuring/precisionOptions";
import {
  calibrationPrompt,
  calibrationUnits,
  knownLengthScale,
  thousandsText,
  unitInText,
  unreadLengthText,
  unusualScaleText,
} from "@app/commands/measuring/typedLengths";
import { offerTool } from "@app/commands/tool-choice/chooseTool";
import { keptText } from "@app/model/keptSetting";
import { isFractionPrecision } from "@app/model/measuring/rules/precisionChoices";
import type { Calibration } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { useMeasureStore } from "@app/state/panel-stores/hooks";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { Button } from "@app/widgets/button/Button";
import { CardHead } from "@app/widgets/Card";
import { CheckRow, Choice } from "@app/widgets/field/choices";
import { FieldRow } from "@app/widgets/field/FieldRow";
import { Form } from "@app/widgets/field/Form";
import { Notice } from "@app/widgets/notices";
import { useEscape } from "@app/widgets/popup/escape";
import { announceLive } from "@app/widgets/view-aids/announceLive";
import { pointsEqual } from "@quorvel/core/geometry/point";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { type LabelUnitChoice, labelUnitChoices } from "@quorvel/measure/geometry/labels";
import { type DrawingScale, metresPerPoint } from "@quorvel/measure/scales/drawingScale";
import { type DrawingUnit, formatFeetInchesFromMetres } from "@quorvel/measure/scales/lengthText";
import { formatNumber } from "@quorvel/measure/units/format";
import { metresPerUnit } from "@quorvel/measure/units/units";
import { useId, useState } from "react";
import { createPortal } from "react-dom";
import { CalibrationLine } from "../floating/CalibrationLine";
import { FloatGrip } from "../floating/FloatSlot";
import { offerRescale } from "../scale/rescaleOffer";
import { setViewportScale } from "../scale/viewports";
import { checkCalibration, conflictText, plainLabel, type SheetCheck } from "./checkReadings";
import { KnownLength, tabBetween } from "./KnownLength";

/**
 * The unit last applied, kept for the next calibration. A stored text that is not one of
 * `calibrationUnits` reads as "m".
 */
const keptUnit = keptText(
  "quorvel-markup.calibrationUnit",
  (text): DrawingUnit => calibrationUnits.find((unit) => unit === text) ?? "m",
);
/**
 * The empty value means no choice, so `submit` can test it as a plain falsy value.
 */
const unitsAsNow = [{ value: "", label: "As now" }, ...labelUnitChoices] as const;

/** Finds the scale by a line whose real length the person knows. */
export function CalibrateCard() {
  const formId = useId();
  const calibration = useAppStore((state) => state.calibration);
  // The line's own page counts before the one in view, which may change while the length is being
  // typed.
  const page = useAppStore((state) => calibration?.page ?? state.page);
  const pageScale = useAppStore(({ scales }) => scales[page]);
  const viewport = useMeasureStore((state) => state.calibrationViewport);
  const hasViewports = useMeasureStore(({ viewports }) => viewports.some((one) => one.page === page));
  // The element that the line's caption and the length entry are portalled into. It is known only
  // once the form is mounted, so the first render leaves them out.
  const [room, setRoom] = useState<Element | null>(null);
  // Passed as an initialiser, so storage is read once and the unit doesn't change under an open
  // card.
  const [usualUnit] = useState(keptUnit.get);
  const typed = useMeasureStore(({ knownLength }) => knownLength);
  // `unit` is the one in force, `bareUnit` the one for a text that names none. With "m" chosen, a
  // text in which "ft" is found switches `unit` to "ft", and taking the "ft" out again brings back
  // "m".
  const { unit, bareUnit } = typed ?? { unit: usualUnit, bareUnit: usualUnit };
  const text = (calibration && typed?.text) ?? "";
  const [line, setLine] = useState(calibration);
  const [lineNumber, setLineNumber] = useState(1);
  // Taken from the present precision once, when the card opens; from then on the check box
  // decides.
  const [takesFractions, setTakesFractions] = useState(() => {
    const { precision, units } = appStore.get().measure;
    return isFractionPrecision(precision, units);
  });
  const [labelUnits, setLabelUnits] = useState<LabelUnitChoice | "">("");
  const [check, setCheck] = useState<SheetCheck | null>(null);
  const [isChecking, setIsChecking] = useState(false);

  // State is set while rendering, so React starts again with the new line before it draws the
  // children. Storing `line` makes the test false the second time, which ends the repetition.
  if (calibration !== line) {
    setLine(calibration);
    // One whose end was moved is still the same.
    if (!calibration || !line || !hasSameEnd(calibration, line)) setLineNumber(lineNumber + 1);
  }
  // Null without a line or with a blank text, so an empty field is neither a scale nor an error.
  const known = calibration && text.trim() ? knownLengthScale(text, unit, calibration.lengthPdf) : null;
  const scale = known?.scale ?? null;
  // The page's scale is at stake only when the page is what gets changed: a check changes nothing,
  // and a viewport has its own scale.
  const conflict = scale && !isChecking && !viewport ? conflictText(pageScale, scale) : null;
  const place = viewport ? ` for ${viewport.name}` : hasViewports ? " for the page outside its viewports" : "";
  // A length of 0 counts as unread too, since no scale can come from it.
  const isUnread = text.trim() !== "" && !known?.metres;
  // One doubt at a time: an unread text first, then the thousands, then an unusual scale. The last
  // gives way to the conflict notice, so two warnings about the same scale don't stand together.
  const doubt = isUnread
    ? unreadLengthText(text)
    : scale && (thousandsText(text, unit) ?? (!conflict && unusualScaleText(scale)));
  const isImperial = unit === "in" || unit === "ft";

  // `MeasurePrompt` shows this card while there is a line or the tool is "calibrate", so dropping
  // the line alone would not close it.
  const stop = () => {
    if (calibration) cancelCalibration();
    offerTool("length");
  };
  useEscape(true, stop);

  const type = (next: string) => {
    const found = unitInText(next);
    // A unit found in the text that isn't offered here is passed over for `bareUnit`.
    const nextUnit = found && calibrationUnits.includes(found) ? found : bareUnit;
    measureStore.set({ knownLength: { text: next, unit: nextUnit, bareUnit } });
  };
  // Sets both units, so that typing on without a unit keeps the one chosen by hand.
  const chooseUnit = (next: DrawingUnit) => measureStore.set({ knownLength: { text, unit: next, bareUnit: next } });
  const submit = () => {
    if (!calibration || !known?.metres || !scale) return;
    // A check hands the earlier result back in, so that a line across can be compared with one up
    // and down. The line is then let go to make room for the next, and no scale is set.
    if (isChecking) {
      setCheck(checkCalibration(check, calibration, known.metres, viewport?.id));
      cancelCalibration();
      return;
    }
    keptUnit.set(unit);
    // This clears the line in the store. The `calibration` of this render still holds its page for
    // the calls below.
    applyCalibration(calibration.page, scale);
    // Read from the store after the scale is applied, not from the values of the render.
    const { measure } = appStore.get();
    const change = calibrationPrecisionChange(takesFractions, unit, measure);
    // Units go before precision, since the new precision belongs to the new units.
    if (change && change.units !== measure.units) chooseUnits(change.units, calibration.page);
    if (change) choosePrecision(change.precision, calibration.page);
    // Comes last, so that the person's own choice of label units follows the units that came with
    // the precision.
    if (labelUnits) chooseUnits(labelUnits, calibration.page);
  };
  const captionOf = (points: number) => {
    // The typed length counts first and the page's scale fills in until there is one. At 1:100, 72
    // points come to 2.54 m. With neither scale the caption is empty.
    const shown = scale ?? pageScale;
    return shown ? lengthCaption(points * metresPerPoint(shown), unit, takesFractions) : "";
  };
  return (
    <Form
      id={formId}
      aria-label="Calibrate"
      onSubmit={submit}
      onKeyDown={tabBetween} // also of what is asked beside the line
      ref={(form) => setRoom(form?.closest(".viewport-room") ?? null)}
    >
      <CardHead icon="calibrate" title="Calibrate">
        <FloatGrip />
      </CardHead>
      <div className="fields">
        <p role="status">{calibrationPrompt(calibration !== null)}</p>
        {calibration && !isChecking && (
          <span title="What the labels read in">
            <FieldRow label="Labels in">
              <Choice<LabelUnitChoice | "">
                label="Labels in"
                value={labelUnits}
                choices={unitsAsNow}
                onChange={setLabelUnits}
              />
            </FieldRow>
          </span>
        )}
        <span title="Measure a known length across, then another up and down, and see if the two scales agree. The sheet's scale is not changed.">
          <CheckRow
            label="Check scale across and up and down"
            value={isChecking}
            onChange={(isOn) => {
              setIsChecking(isOn);
              // Switching either way starts the readings over, so a new check isn't compared with
              // a line from an earlier round.
              setCheck(null);
            }}
          />
        </span>
        {isImperial && !isChecking && (
          <span title="Inches in fractions; off for decimal inches">
            <CheckRow label="Fractions" value={takesFractions} onChange={setTakesFractions} />
          </span>
        )}
        {/* What comes while somebody types stands below the choices: else the hand that is on its way to Apply hits one. */}
        {calibration && <p className="result">{scale ? `Scale ${plainLabel(scale)}${place}` : "\u00a0"}</p>}
        {conflict && <Notice tone="warn" text={conflict} />}
        {doubt && <Notice tone="warn" text={doubt} />}
        {check && <Notice tone={check.isWarning ? "warn" : "info"} text={check.text} />}
        <div className="answers">
          <Button onClick={stop}>Cancel</Button>
          <Button submits kind="primary" disabled={!scale}>
            {isChecking ? "Check" : "Apply"}
          </Button>
        </div>
      </div>
      {room &&
        createPortal(
          <>
            <CalibrationLine captionOf={captionOf} />
            {calibration && (
              <KnownLength
                // So that it takes the focus for each line.
                key={lineNumber}
                formId={formId}
                text={text}
                unit={unit}
                takesFractions={takesFractions}
                isInvalid={isUnread}
                onText={type}
                onUnit={chooseUnit}
              />
            )}
          </>,
          room,
        )}
    </Form>
  );
}

/**
 * Dragging one end leaves the other where it was, so one equal end means the same line. Start is
 * compared with start and end with end: a new line that begins where the old one ended counts as
 * another, and the length entry is mounted afresh for it.
 */
function hasSameEnd(a: Calibration, b: Calibration): boolean {
  return a.page === b.page && (pointsEqual(a.start, b.start) || pointsEqual(a.end, b.end));
}

/**
 * Fractions apply to feet and inches alone, and both then read as feet with inches. Otherwise
 * millimetres have no decimals and the rest have two: 2.54 m is 2540 in mm and 2.54 in m.
 */
function lengthCaption(metres: number, unit: DrawingUnit, takesFractions: boolean): string {
  if (takesFractions && (unit === "ft" || unit === "in")) return formatFeetInchesFromMetres(metres);
  return `${formatNumber(metres / metresPerUnit[unit], unit === "mm" ? 0 : 2)} ${unit}`;
}

/** Gives the measured scale to the viewport that the line lies in, or else to its page, and goes on measuring. */
function applyCalibration(page: PageNumber, scale: DrawingScale): void {
  // Has to be read before `forgetCalibration` sets it to null.
  const { calibrationViewport: viewport } = measureStore.get();
  if (viewport) setViewportScale(viewport.id, scale);
  else choosePageScale(page, scale);
  forgetCalibration();
  offerTool("length");
  announceLive(`Scale set: ${plainLabel(scale)}.`);
  // `MeasurePrompt` puts calibrating before a rescale offer, so the question can show only after
  // the line is gone.
  offerRescale([page], scale);
}

/** Lets go of the line, so that another one can be drawn. */
function cancelCalibration(): void {
  forgetCalibration();
  callEngine("Calibration", (adapter) => adapter.cancelCalibration());
}

/**
 * The two stores are cleared together: a viewport left behind could take the scale of the next
 * line.
 */
function forgetCalibration(): void {
  appStore.set({ calibration: null });
  measureStore.set({ calibrationViewport: null });
}
