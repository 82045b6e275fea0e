/*
 * Checks the open drawing against PDF/A-2b or PDF/A-3b, or converts it, and lists the rules with
 * what breaks them. A check and a conversion each take a number from asked and a signal from run;
 * once the answer is in, the number is compared, so an older request cannot overwrite a newer one.
 * The report passes through listedRule into RuleList, while outcomeText words what a conversion
 * did.
 */
import "../documentTools.css";
import {
  type PdfAOutcome,
  pdfaCheckOpenDrawing,
  pdfaOpenDrawing,
  printCheckOfDrawing,
} from "@app/commands/document-tools/commands/archiving";
import { openDocToolDialog } from "@app/commands/document-tools/commands/toolDialogs";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { RadioRows } from "@app/widgets/field/choices";
import { Icon } from "@app/widgets/Icon";
import { Notice, Progress } from "@app/widgets/notices";
import type { PdfAPart } from "@quorvel/editing/pages/files/document-facts/checkReport";
import type { PdfAReport } from "@quorvel/editing/pages/files/document-facts/preflight";
import type { PrintReport } from "@quorvel/editing/pages/standards/printCheck/printCheck";
import { useRef, useState } from "react";
import { SignedCheck, useSignedChangeGuard } from "../stamps/signedChangeGuard";
import { ConversionButtons, useStandardRun } from "./ConversionButtons";

const close = () => openDocToolDialog(null);

/** Checks the drawing against a standard for keeping files, and converts it. */
export function PdfADialog() {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const guard = useSignedChangeGuard();
  const [part, setPart] = useState<PdfAPart>("2b");
  const [report, setReport] = useState<PdfAReport | null>(null);
  // Kept when another standard is chosen, because the print check takes no standard. It is drawn
  // only next to a report, so it stays hidden until the next one arrives.
  const [print, setPrint] = useState<PrintReport | null>(null);
  const [outcome, setOutcome] = useState<PdfAOutcome | null>(null);
  const [problem, setProblem] = useState<string | null>(null);
  const [isChecking, setIsChecking] = useState(false);
  /** An answer for another standard than the chosen one is dropped. */
  const asked = useRef(0);

  const run = useStandardRun();
  // Raising the number first makes a check in progress stale. That check then returns before it
  // clears isChecking, so the flag has to be cleared here or the dialog would stay at "Checking".
  const choose = (next: PdfAPart) => {
    asked.current++;
    setPart(next);
    setReport(null);
    setOutcome(null);
    setProblem(null);
    setIsChecking(false);
  };
  const check = async () => {
    // Raised before it is read, so question equals asked.current until another check, conversion
    // or choice comes along.
    const question = ++asked.current;
    setProblem(null);
    setOutcome(null);
    setIsChecking(true);
    const signal = run.start();
    // With allSettled, a failure of one check does not lose the answer of the other. A failed rule
    // check shows its message; a failed print check just leaves its list out.
    const [rules, printing] = await Promise.allSettled([
      pdfaCheckOpenDrawing(part, signal),
      printCheckOfDrawing(signal),
    ]);
    // This comes before isChecking is cleared, since by now the flag may belong to a newer check.
    if (question !== asked.current) return;
    setIsChecking(false);
    // A request raises the number before start aborts the one before it, so an aborted signal
    // under the current number means that the dialog was unmounted.
    if (signal.aborted) return;
    setReport(rules.status === "fulfilled" ? rules.value : null);
    if (rules.status === "rejected") setProblem((rules.reason as Error).message);
    setPrint(printing.status === "fulfilled" ? printing.value : null);
  };
  const convert = async () => {
    const question = ++asked.current;
    setProblem(null);
    const signal = run.start();
    const converted = await pdfaOpenDrawing(part, guard.allow, signal);
    // Without an outcome there is nothing to show, and the report of the last check stays in
    // place.
    if (!converted || question !== asked.current) return;
    // The conversion finished after the dialog had gone, so the outcome is told in a toast instead
    // of a notice.
    if (signal.aborted) return showToast(outcomeText(converted, part));
    setOutcome(converted);
    setReport(converted.report);
    // A conversion that was given up keeps the print check on show. If there was none before, none
    // is made now.
    if (!converted.ok || !print) return;
    setPrint(null); // it told of the drawing as it was
    // A failure gives null, which hides the print list without a message.
    const printing = await printCheckOfDrawing().catch(() => null);
    // Compared again, because a new request may have started during this second wait.
    if (question === asked.current) setPrint(printing);
  };
  // Both are needed: a conversion can go through and still leave rules broken. The notice is then
  // a warning, and Check and Convert stay on offer.
  const isDone = outcome?.ok === true && outcome.report.pass;
  // What a conversion had mended when it was given up, the drawing still breaks.
  const rules = report?.rules.filter(({ pass }) => !pass || outcome?.ok !== false) ?? [];
  return (
    <DialogShell
      wide
      title="PDF/A"
      onClose={close}
      holdsBackdrop={isChecking || isBusy}
      footer={
        <ConversionButtons
          {...{ isDone, isReady, isChecking, isBusy }}
          mayConvert={!guard.blocked}
          onClose={close}
          onCheck={check}
          onConvert={convert}
        />
      }
    >
      <div className="document-tool">
        <RadioRows
          label="Standard"
          value={part}
          disabled={isBusy}
          choices={[
            { value: "2b", label: "PDF/A-2b" },
            { value: "3b", label: "PDF/A-3b" },
          ]}
          onChange={choose}
        />
        {outcome && <Notice tone={isDone ? "info" : "warn"} text={outcomeText(outcome, part)} />}
        {(isChecking || isBusy) && <Progress label={isChecking ? "Checking" : "Converting"} />}
        {problem && <Notice tone="error" text={problem} />}
        {report ? (
          <RuleList label={`PDF/A-${part}`} rules={rules.map((rule) => listedRule(rule, outcome?.ok === true))} />
        ) : (
          <p className="quiet">Check lists each rule. Convert fixes what it can and keeps the look.</p>
        )}
        {report && print && (
          <RuleList
            label="Print check"
            rules={print.rules.map((rule) => ({ ...rule, mark: rule.pass ? "pass" : rule.level, note: "" }))}
          />
        )}
        {!isDone && <SignedCheck guard={guard} label="This drawing is signed. Go ahead (the signature is removed)" />}
      </div>
    </DialogShell>
  );
}

/**
 * A conversion that failed gives the count of broken rules. One that went through with "Fonts"
 * fixed and nothing broken reads "Now PDF/A-2b. Fixed: Fonts."; with rules still broken it starts
 * with notYetText and ends with their labels. The later pieces bring their own leading space, so
 * an empty one leaves no gap.
 */
function outcomeText(outcome: PdfAOutcome, part: PdfAPart): string {
  const broken = outcome.report.rules.filter(({ pass }) => !pass);
  if (!outcome.ok) return `Not converted. ${countText(broken.length, "rule")} cannot be fixed here.`;
  const fixed = outcome.fixed.length > 0 ? ` Fixed: ${outcome.fixed.join(", ")}.` : "";
  const state = broken.length === 0 ? `Now PDF/A-${part}.` : notYetText(`PDF/A-${part}`);
  return `${state}${fixed}${brokenAgainText(outcome.report.rules)}`;
}

export const notYetText = (standard: string) => `Not yet ${standard}, and the file does not say that it is.`;

/** What to do where a save writes markups as no file of the standard may hold them; empty when it doesn't. */
export function brokenAgainText(rules: readonly { readonly pass: boolean; readonly label: string }[]): string {
  const broken = rules.filter(({ pass }) => !pass).map(({ label }) => label);
  if (broken.length === 0) return "";
  return ` Its markups break the standard when you save. Change them, then convert again: ${broken.join(", ")}.`;
}

/**
 * A rule as RuleList draws it. The mark decides icon, class and place in the list; note and
 * objects are printed after the label unless the mark is "pass".
 */
export interface ListedRule {
  readonly id: string;
  readonly label: string;
  readonly mark: "pass" | "fail" | "note";
  readonly note: string;
  readonly objects: readonly string[];
}

/**
 * What a check delivers: listedRule derives mark and note from pass and fixable.
 */
interface CheckedRule extends Omit<ListedRule, "mark" | "note"> {
  readonly pass: boolean;
  readonly fixable: boolean;
}

export function listedRule(rule: CheckedRule, isConverted: boolean): ListedRule {
  // After a conversion the note is empty, as "fixed by Convert" would no longer be true of a rule
  // that is still broken.
  const note = isConverted ? "" : rule.fixable ? "fixed by Convert" : "cannot be fixed";
  return { ...rule, mark: rule.pass ? "pass" : "fail", note };
}

/**
 * The keys double as the class of the list item and the spoken label of the icon, so renaming one
 * affects styles and screen readers too.
 */
const MARKS = { pass: "check", fail: "close", note: "info" } as const;
const FIRST_OBJECTS = 3;

/** The rules of a standard, each with what breaks it. Broken ones come first: the list may be longer than its place. */
export function RuleList({ label, rules }: { readonly label: string; readonly rules: readonly ListedRule[] }) {
  // toSorted copies, which leaves the caller's array as it was. Passing rules count 1 and the rest
  // 0, so "note" ranks with "fail"; the sort is stable and keeps the given order within both
  // groups.
  const sorted = rules.toSorted((a, b) => Number(a.mark === "pass") - Number(b.mark === "pass"));
  return (
    <section>
      <h3>{label}</h3>
      <ul className="rules" aria-label={label}>
        {sorted.map(({ id, label: text, mark, note, objects }) => {
          // Five objects a to e are shown as "a, b, c, ...", and exactly three without the dots.
          // The title of the item holds the full list, or is left off when there are none.
          const named = objects.slice(0, FIRST_OBJECTS).join(", ") + (objects.length > FIRST_OBJECTS ? ", ..." : "");
          return (
            <li key={id} className={mark} title={objects.join(", ") || undefined}>
              <span role="img" aria-label={mark}>
                <Icon name={MARKS[mark]} />
              </span>
              <span>
                {text}
                {mark !== "pass" && <span className="quiet">{` ${[note, named].filter(Boolean).join(" - ")}`}</span>}
              </span>
            </li>
          );
        })}
      </ul>
    </section>
  );
}
