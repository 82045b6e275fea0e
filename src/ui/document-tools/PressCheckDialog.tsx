/*
 * Runs a check of the open drawing against one PDF/X part and converts it, showing the state of
 * both in one dialog. The part held in pressDialog decides whether the dialog is there at all. A
 * check yields a report; a conversion yields an outcome that carries its own report, and the two
 * together decide the notice, the rule list and which buttons work. Checking, converting and
 * flattening each take a fresh signal from the shared run before their slow work, and look at it
 * afterwards to see whether their answer still belongs on screen.
 */
import { frontDrawing } from "@app/state/drawing/front";
import "./documentTools.css";
import { flattenOpenDrawing } from "@app/commands/document-tools/commands/flattening";
import {
  keepsStandard,
  type PdfXOutcome,
  pdfxCheckOpenDrawing,
  pdfxOpenDrawing,
} from "@app/commands/document-tools/commands/pressing";
import { openPressDialog, pressDialog } from "@app/commands/document-tools/commands/toolDialogs";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { useOpenDialog } from "@app/state/useOpenDialog";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Notice, Progress } from "@app/widgets/notices";
import type { PdfXReport } from "@quorvel/editing/pages/standards/pdfXChecks/preflightX";
import { type PdfXPart, standardName } from "@quorvel/editing/pages/standards/pdfXStandards";
import { useState } from "react";
import { ConversionButtons, useStandardRun } from "./pdfa-and-sanitise/ConversionButtons";
import { brokenAgainText, type ListedRule, listedRule, notYetText, RuleList } from "./pdfa-and-sanitise/PdfADialog";
import { SignedCheck, useSignedChangeGuard } from "./stamps/signedChangeGuard";

const close = () => openPressDialog(null);

/** Each standard has a dialog of its own. */
export function PressCheckDialog() {
  const part = useOpenDialog(pressDialog);
  // The key remounts the dialog when the part changes, so a report or outcome of one standard
  // can't appear under the title of another.
  return part && <StandardDialog key={part} part={part} />;
}

/** Checks the drawing against a standard for the press or for engineers, and converts it. */
function StandardDialog({ part }: { readonly part: PdfXPart }) {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const guard = useSignedChangeGuard();
  const [report, setReport] = useState<PdfXReport | null>(null);
  const [outcome, setOutcome] = useState<PdfXOutcome | null>(null);
  const [problem, setProblem] = useState<string | null>(null);
  const [isChecking, setIsChecking] = useState(false);
  const [isFlat, setIsFlat] = useState(false);

  const run = useStandardRun();
  // Clearing the outcome first puts the list and the notice back to the plain check, since
  // listedRules and outcomeText would otherwise go on describing the last conversion.
  const check = async () => {
    setOutcome(null);
    setProblem(null);
    setIsChecking(true);
    const signal = run.start();
    try {
      setReport(await pdfxCheckOpenDrawing(part, signal));
    } catch (error) {
      // An aborted check ends silently: its error is no news to someone who stopped it. As the
      // catch swallows errors, the line below is reached after success and failure alike.
      if (!signal.aborted) setProblem((error as Error).message);
    }
    setIsChecking(false);
  };
  // The default is evaluated at each call, so the Convert button takes the drawing in front at
  // that moment, while flattenAndConvert passes the one it started with.
  const convert = async (drawing = frontDrawing()) => {
    setProblem(null);
    const signal = run.start();
    const converted = await pdfxOpenDrawing(part, guard.allow, drawing, signal);
    if (!converted) return;
    // The drawing was converted even though the run was aborted meanwhile, so the result is told
    // in a toast instead of in the dialog's state.
    if (signal.aborted) return showToast(outcomeText(converted, part));
    setOutcome(converted);
    setReport(converted.report);
  };
  const flattenAndConvert = async () => {
    // Taken before the wait for flattening, so that the conversion goes to this drawing even if
    // another has come to the front by then.
    const drawing = frontDrawing();
    const signal = run.start();
    // A false answer ends the whole chain: nothing is converted and the offer to flatten stays.
    if (!(await flattenOpenDrawing({ scope: "all", markups: true, fields: true, allowSigned: guard.allow }))) return;
    setIsFlat(true);
    if (signal.aborted) return;
    await convert(drawing);
  };
  const isConverted = outcome?.ok === true;
  // A conversion can succeed and still not keep the standard. Then isDone is false, the notice has
  // the warning tone and the signature check remains.
  const isDone = isConverted && keepsStandard(outcome);
  const hasMarkupsInPrint = isConverted && outcome.check?.rules.some(({ id, pass }) => id === "markups" && !pass);
  // A report that fails before any successful conversion withholds Convert. Before the first check
  // report is null, so converting without checking is possible.
  const isHopeless = report !== null && !report.pass && !isConverted;
  return (
    <DialogShell
      wide
      title={standardName(part)}
      onClose={close}
      holdsBackdrop={isChecking || isBusy}
      footer={
        <ConversionButtons
          {...{ isDone, isReady, isChecking, isBusy }}
          mayConvert={!guard.blocked && !isHopeless}
          onClose={close}
          onCheck={check}
          onConvert={() => convert()}
        />
      }
    >
      <div className="document-tool">
        {outcome ? (
          <Notice tone={isDone ? "info" : "warn"} text={outcomeText(outcome, part)} />
        ) : (
          <p className="quiet">Check lists each rule. Convert fixes what it can and keeps the look.</p>
        )}
        {hasMarkupsInPrint && !isFlat && (
          <>
            <p className="quiet">
              A press leaves out markups and fields, unless they are part of the pages. After you save, flattened ones
              cannot be edited again. Undo works until then.
            </p>
            <div>
              <Button busy={isBusy} disabled={guard.blocked} onClick={() => void flattenAndConvert()}>
                Flatten and convert again
              </Button>
            </div>
          </>
        )}
        {(isChecking || isBusy) && <Progress label={isChecking ? "Checking" : "Converting"} />}
        {problem && <Notice tone="error" text={problem} />}
        {report && <RuleList label={standardName(part)} rules={listedRules(report, outcome)} />}
        {report?.notes.map((note) => (
          <p key={note} className="quiet">
            {note}
          </p>
        ))}
        {!isDone && <SignedCheck guard={guard} label="This drawing is signed. Go ahead (the signature is removed)" />}
      </div>
    </DialogShell>
  );
}

/** Of a drawing that was converted, what its finished file still breaks. */
function listedRules(report: PdfXReport, outcome: PdfXOutcome | null): ListedRule[] {
  // Empty when there is no outcome, it is not ok, it has no check or no rule failed; the list then
  // falls back to the report's rules. If 2 of 10 rules fail in the finished file, just those 2 are
  // listed.
  const broken = (outcome?.ok && outcome.check?.rules.filter(({ pass }) => !pass)) || [];
  if (broken.length > 0) return broken.map((rule) => ({ ...rule, mark: "fail", note: "", objects: rule.detail }));
  return report.rules.map((rule) => listedRule(rule, outcome?.ok === true));
}

function outcomeText(outcome: PdfXOutcome, part: PdfXPart): string {
  if (!outcome.ok) return `Not converted. ${countText(outcome.reasons.length, "rule")} cannot be fixed here.`;
  const { fixed, check } = outcome;
  const changed = fixed.length > 0 ? ` Changed: ${fixed.join(", ")}.` : "";
  // Stays undefined when there was no check, because the optional chain skips the filter and map
  // too; the tests of its length below cover that as well as an empty list.
  const problems = check?.rules
    .filter(({ pass }) => !pass)
    .map(({ label, detail }) => `${label} (${detail.join(", ")})`);
  const result = problems?.length ? `found problems: ${problems.join("; ")}` : "passed";
  const checked = check ? ` Our own check ${result} (not an ISO-certified validator).` : "";
  const name = standardName(part);
  const state = keepsStandard(outcome) ? `Now ${name}.` : notYetText(name);
  return `${state}${changed}${checked}${problems?.length ? "" : brokenAgainText(outcome.report.rules)}`;
}
