/*
 * Shows a form for making the open file smaller and, once a command has delivered a report, shows
 * that report in its place. The form has two modes, each with its own settings, and a separate
 * audit that can be started from either. The commands do the work and their reports land in one
 * result state, whose kind decides which view and which buttons appear. In the pictures-only mode
 * an estimate follows the settings as they change. Nothing here sets the result back to null, so
 * the form returns only when the dialog is mounted afresh.
 */
import "../documentTools.css";
import { downloadBlob } from "@app/drawings/exporting/downloads";
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { copyText } from "@app/state/copyText";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { CheckRow, Choice, RadioRows } from "@app/widgets/field/choices";
import { formatAuditReport } from "@quorvel/editing/pages/size/audit-and-reduce/auditReport";
import type { SpaceAudit } from "@quorvel/editing/pages/size/audit-and-reduce/auditSpace";
import type { OptimiseReport } from "@quorvel/editing/pages/size/optimise";
import {
  formatShrinkReport,
  SHRINK_PRESETS,
  type ShrinkEstimate,
  type ShrinkReport,
} from "@quorvel/editing/pages/size/shrinkPictures";
import { useEffect, useState } from "react";
import { NumberInput } from "../NumberInput";
import { SignedCheck, useSignedChangeGuard } from "../stamps/signedChangeGuard";
import { closeStampDialog } from "../stamps/stampDialog";
import {
  auditSpaceCommand,
  estimateShrinkOf,
  optimiseCommand,
  type PictureSettings,
  shrinkImagesCommand,
} from "./optimising";
import { AuditResult, OptimiseResult, ShrinkResult } from "./sizeReports";
import { byteText, reportUnit } from "./sizeTexts";

/**
 * The kind tells which report is held, so the three shapes can share one state. A new kind needs a
 * view in the dialog and a decision in ResultButtons about its text.
 */
type Result =
  | { readonly kind: "optimised"; readonly report: OptimiseReport }
  | { readonly kind: "shrunk"; readonly report: ShrinkReport }
  | { readonly kind: "audited"; readonly report: SpaceAudit };

/**
 * The starting picture settings, 150 dpi and quality 75, must be among these values and the
 * qualities below, or the choices would open with a value they do not list.
 */
const RESOLUTIONS = [72, 100, 150, 200, 300].map((value) => ({ value, label: `${value} dpi` }));
const QUALITIES = [
  { value: 50, label: "Low quality" },
  { value: 75, label: "Medium quality" },
  { value: 90, label: "High quality" },
];
/**
 * The constant assertion keeps the values as literals, from which Preset is derived. Each value
 * except "custom" is also used as a key of SHRINK_PRESETS, so a new one needs an entry there.
 */
const PRESETS = [
  { value: "light", label: "Light" },
  { value: "balanced", label: "Balanced" },
  { value: "strong", label: "Strong" },
  { value: "custom", label: "Custom" },
] as const;
type Preset = (typeof PRESETS)[number]["value"];

/** Makes the drawing's file smaller, or tells what takes the space in it. */
export function OptimiseDialog() {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  // The selector returns the finished unit, so a change of drawing units that maps to the same
  // report unit causes no new render. Units outside the known ones are reported as metric.
  const unit = useAppStore(({ measure }) => reportUnit(measure.units));
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const guard = useSignedChangeGuard();
  const [mode, setMode] = useState<"all" | "images">("all");
  const [reducesImages, setReducesImages] = useState(false);
  // Kept apart from the shrink settings below, so switching modes back and forth loses neither set
  // of numbers.
  const [images, setImages] = useState<PictureSettings>({ targetDpi: 150, jpegQuality: 75 });
  const [subsetFonts, setSubsetFonts] = useState(false);
  const [preset, setPreset] = useState<Preset>("balanced");
  // Must match the preset chosen just above: both start at balanced, and later changes set the two
  // together.
  const [shrink, setShrink] = useState<PictureSettings>(SHRINK_PRESETS.balanced);
  const [isAuditing, setIsAuditing] = useState(false);
  const [result, setResult] = useState<Result | null>(null);

  // Both branches treat a missing report the same way: the result stays as it was, so the form
  // remains open with its choices. The guard's consent goes along with either command, since both
  // change the file.
  const run = async () => {
    if (mode === "images") {
      const report = await shrinkImagesCommand(guard.allow, shrink);
      if (report) setResult({ kind: "shrunk", report });
      return;
    }
    // Spreading false adds nothing, so an unticked option is left out altogether instead of being
    // passed as false. With only the font box ticked, the choices are { subsetFonts: true }; with
    // neither, an empty object.
    const choices = { ...(reducesImages && { images }), ...(subsetFonts && { subsetFonts }) };
    const report = await optimiseCommand(guard.allow, choices);
    if (report) setResult({ kind: "optimised", report });
  };
  // Takes no consent from the guard, unlike run, and has its own flag so that the audit button can
  // show progress separately from the main one.
  const audit = async () => {
    setIsAuditing(true);
    const report = await auditSpaceCommand();
    setIsAuditing(false);
    if (report) setResult({ kind: "audited", report });
  };

  // This early return has to stay below every hook call of the component. React matches hooks by
  // order, and one placed after it would be skipped as soon as a result arrives.
  if (result) {
    // Taking both fields from the same constant in one step lets TypeScript narrow the report by
    // its kind in the lines below.
    const { kind, report } = result;
    return (
      <DialogShell title="Optimise" onClose={closeStampDialog} footer={<ResultButtons result={result} unit={unit} />}>
        <div className="document-tool">
          {kind === "optimised" && <OptimiseResult report={report} />}
          {kind === "shrunk" && <ShrinkResult report={report} unit={unit} onLeave={closeStampDialog} />}
          {kind === "audited" && <AuditResult audit={report} />}
        </div>
      </DialogShell>
    );
  }
  return (
    <DialogShell
      title="Optimise"
      onClose={closeStampDialog}
      footer={
        <>
          <Button
            help="List what takes the space in this file, by kind, without changing it"
            busy={isAuditing}
            disabled={isBusy || !isReady}
            onClick={() => void audit()}
          >
            Audit space usage
          </Button>
          <span className="fill" />
          <Button onClick={closeStampDialog}>Cancel</Button>
          <Button kind="primary" busy={isBusy} disabled={!isReady || guard.blocked} onClick={() => void run()}>
            {mode === "images" ? "Shrink images" : "Optimise"}
          </Button>
        </>
      }
    >
      <div className="document-tool">
        <RadioRows
          label="Optimise mode"
          value={mode}
          choices={[
            { value: "all", label: "Optimise" },
            { value: "images", label: "Shrink images only" },
          ]}
          onChange={setMode}
        />
        {mode === "all" ? (
          <>
            <p className="quiet">
              Compresses streams, keeps one copy of repeated ones, drops unused objects and packs the file. The drawing
              looks the same.
            </p>
            <div>
              <CheckRow label="Reduce images" value={reducesImages} onChange={setReducesImages} />
              {reducesImages && (
                <div className="columns">
                  <Choice
                    label="Resolution"
                    value={images.targetDpi}
                    choices={RESOLUTIONS}
                    onChange={(targetDpi) => setImages({ ...images, targetDpi })}
                  />
                  <Choice
                    label="Quality"
                    value={images.jpegQuality}
                    choices={QUALITIES}
                    onChange={(jpegQuality) => setImages({ ...images, jpegQuality })}
                  />
                </div>
              )}
              <CheckRow label="Cut unused font glyphs" value={subsetFonts} onChange={setSubsetFonts} />
            </div>
          </>
        ) : (
          <ShrinkFields
            preset={preset}
            settings={shrink}
            onChange={(nextPreset, settings) => {
              // Both values come from one callback, so the preset's name and the numbers shown
              // beside it change together.
              setPreset(nextPreset);
              setShrink(settings);
            }}
          />
        )}
        <SignedCheck guard={guard} />
      </div>
    </DialogShell>
  );
}

/**
 * The parent owns the preset and the numbers. The callback carries both, because a change to
 * either one can alter the other.
 */
interface ShrinkFieldsProps {
  readonly preset: Preset;
  readonly settings: PictureSettings;
  readonly onChange: (preset: Preset, settings: PictureSettings) => void;
}

/**
 * Keeps no settings of its own. Picking a named preset loads its numbers, while picking Custom
 * keeps the present ones as a starting point. Editing a number switches the preset to Custom:
 * typing 120 dpi under Strong hands up "custom" with 120 and the JPEG quality left alone. It is
 * mounted only in the pictures-only mode, so no estimate is asked for in the other.
 */
function ShrinkFields({ preset, settings, onChange }: ShrinkFieldsProps) {
  const estimate = useEstimate(settings);
  return (
    <>
      <p className="quiet">Only pictures change. Text, fonts, lines and form fields stay as they are.</p>
      <div className="line">
        <Choice
          label="Preset"
          value={preset}
          choices={PRESETS}
          onChange={(next) => onChange(next, next === "custom" ? settings : SHRINK_PRESETS[next])}
        />
        <NumberInput
          label="Maximum dpi"
          value={settings.targetDpi}
          least={36}
          most={1200}
          onChange={(targetDpi) => onChange("custom", { ...settings, targetDpi })}
        />
        dpi
        <NumberInput
          label="JPEG quality"
          value={settings.jpegQuality}
          least={1}
          most={100}
          onChange={(jpegQuality) => onChange("custom", { ...settings, jpegQuality })}
        />
        quality
      </div>
      <p role="status">{estimate}</p>
    </>
  );
}

/** A sentence about what shrinking would save. Answers to earlier settings are dropped. */
function useEstimate({ targetDpi, jpegQuality }: PictureSettings): string {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const [text, setText] = useState("");
  // The effect depends on the two numbers, not on the settings object, so a new object with equal
  // numbers starts nothing. Going from Balanced to Custom, for example, keeps the estimate already
  // shown. Readiness is a dependency too, so the first estimate starts once the document is ready.
  useEffect(() => {
    if (!isReady) return;
    // Each run of the effect has its own flag, captured by its own callback. If 150 dpi is changed
    // to 120 while the first answer is pending, the cleanup clears the first flag and the late
    // answer for 150 cannot overwrite the one for 120.
    let isCurrent = true;
    setText("Estimating...");
    void estimateShrinkOf({ targetDpi, jpegQuality }).then((estimate) => {
      if (isCurrent) setText(estimate ? estimateText(estimate) : "");
    });
    // Runs before the next estimate and when the component goes away. It only makes the answer
    // ignored; the estimate already under way is not cancelled.
    return () => {
      isCurrent = false;
    };
  }, [targetDpi, jpegQuality, isReady]);
  return text;
}

/**
 * Both amounts are in bytes and are rounded for reading: imageBytes of 2621440 and saveAbout of
 * 1536 give "2.5 MB. About 2 KB saved."
 */
function estimateText({ images, imageBytes, saveAbout }: ShrinkEstimate): string {
  // Without pictures there is nothing to weigh, so the sentence with sizes is passed over.
  if (images === 0) return "No images in this file.";
  return `${countText(images, "image")}, ${byteText(imageBytes)}. About ${byteText(saveAbout)} saved.`;
}

interface ResultButtonsProps {
  readonly result: Result;
  /**
   * Derived from reportUnit, so this type follows if that function's set of units changes.
   */
  readonly unit: ReturnType<typeof reportUnit>;
}

/**
 * Builds the text once and uses it for both copying and saving, so the two give the same report.
 * The copy button is offered for shrink reports only.
 */
function ResultButtons({ result, unit }: ResultButtonsProps) {
  const { kind, report } = result;
  // A comparison that fails yields false and hands on to the next line, so at most one formatter
  // runs. Only the shrink report takes the unit, and an optimised result has no formatter here.
  const text =
    (kind === "audited" && formatAuditReport(report, "drawing.pdf")) ||
    (kind === "shrunk" && formatShrinkReport(report, "drawing.pdf", unit)) ||
    "";
  const fileName = kind === "audited" ? "space-usage-report.txt" : "image-shrink-report.txt";
  const copy = () => copyText(text, "Report copied.", "The browser would not let the report be copied.");
  return (
    <>
      {kind === "shrunk" && <Button onClick={() => void copy()}>Copy report</Button>}
      {text && <Button onClick={() => downloadBlob(text, fileName, "text/plain", null)}>Save report</Button>}
      <span className="fill" />
      <Button onClick={closeStampDialog}>Close</Button>
    </>
  );
}
