/*
 * Shows the outcome of a redaction check and starts the repairs for what it found. The dialog
 * keeps no state of its own: the check's store says whether it is open, running or fixing, and the
 * app store whether there are unsaved changes. Fix buttons hand one finding, or all fixable ones,
 * to fixFindings, and the dialog redraws when the store changes. The helpers below turn findings
 * and notes into sentences.
 */
import {
  checkSummary,
  type FixCategory,
  findingKey,
  findingSentence,
  type RedactionFinding,
} from "@app/commands/content/redaction-check/redactionFindings";
import {
  closeRedactionCheck,
  redactionCheckStore,
  saveCheckReport,
  saveCheckReportPdf,
  UNTIL_SAVED,
} from "@app/commands/content/redaction-check/runRedactionCheck";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { useStore } from "@app/state/useStore";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Notice, Progress } from "@app/widgets/notices";
import { Fragment } from "react";
import { fixFindings } from "./fixFindings";

/**
 * Worded to follow "Removes" in fixTitle. The Record type makes a new category without a text here
 * a type error.
 */
const CATEGORY_TEXTS: Readonly<Record<FixCategory, string>> = {
  metadata: "the document's properties (title, subject, author, keywords) and XMP metadata",
  scripts: "the file's scripts and actions",
  attachments: "the attached files",
  forms: "the form fields",
  bookmarks: "the bookmarks",
  hiddenText: "the hidden text on the pages",
  overlapping: "content hidden under other content",
  outsidePage: "content outside the page edges",
};

/** What is left of redacted content in the file that a save would write, and what takes it away. */
export function RedactionCheckDialog() {
  const { open, running, result, fixing, fixed } = useStore(redactionCheckStore, (state) => state);
  const isUnsaved = useAppStore(({ dirty }) => dirty);
  // Stands after both store hooks, since React needs the same hooks in the same order at each
  // render, open or not.
  if (!open) return null;
  // Before the first result there is nothing to list, so the empty list also hides "Fix all".
  const findings = result?.findings ?? [];
  const fixable = findings.filter(({ fix }) => fix);
  // Blocks the fix buttons during a check as well as during a fix, so a second repair can't be
  // started from here on findings that are about to change. Closing stays possible.
  const isBusy = running || fixing;
  return (
    <DialogShell
      title="Redaction check"
      onClose={closeRedactionCheck}
      footer={
        <>
          {fixable.length > 0 && (
            <Button
              help="Fixes every finding above, then checks the file again"
              disabled={isBusy}
              onClick={() => void fixFindings(fixable)}
            >
              {fixing ? "Fixing..." : "Fix all"}
            </Button>
          )}
          <span className="fill" />
          <Button disabled={!result} onClick={saveCheckReport}>
            Save report
          </Button>
          <Button
            disabled={!result}
            onClick={() => void callEngine("Saving the report", saveCheckReportPdf)?.catch(() => {})}
          >
            Save as PDF
          </Button>
          <Button kind="primary" onClick={closeRedactionCheck}>
            Close
          </Button>
        </>
      }
    >
      {running || !result ? (
        <Progress label="Checking the saved file" />
      ) : (
        <Notice tone={result.passed ? "info" : "warn"} text={checkSummary(result)} />
      )}
      {fixed && <p role="status">{fixed}</p>}
      {/* They come anew with each result, so that screen readers don't say "Passed" without them. */}
      <Fragment key={String(running)}>
        {result?.limited && <Limit text={asSentence(result.limited)} />}
        {result?.notSearched && <Limit text={asSentence(result.notSearched)} />}
        {isUnsaved && <Limit text={UNTIL_SAVED} />}
      </Fragment>
      {findings.length > 0 && (
        <ul className="redaction-findings">
          {findings.map((finding) => {
            // Used twice: as the visible text and in the button's label, so that screen readers
            // can tell the many "Fix" buttons apart.
            const sentence = findingSentence(finding);
            return (
              <li key={findingKey(finding)}>
                <span className="fill">{sentence}</span>
                {finding.fix && (
                  <Button
                    help={fixTitle(finding)}
                    label={`Fix: ${sentence}`}
                    disabled={isBusy}
                    onClick={() => void fixFindings([finding])}
                  >
                    Fix
                  </Button>
                )}
              </li>
            );
          })}
        </ul>
      )}
    </DialogShell>
  );
}

/** Something that the result doesn't say. */
function Limit({ text }: { readonly text: string }) {
  // The status role lets screen readers announce the note without moving the focus.
  return (
    <p className="hint" role="status">
      {text}
    </p>
  );
}

/** What repairing a finding does. */
export function fixTitle({ fix }: Pick<RedactionFinding, "fix">): string {
  // Each kind of fix has its own wording, used as the button's help. For "sanitise" with the
  // categories scripts and forms it gives "Removes the file's scripts and actions, the form
  // fields".
  switch (fix?.kind) {
    case "sanitise":
      return `Removes ${fix.cats.map((category) => CATEGORY_TEXTS[category]).join(", ")}`;
    case "reapply":
      return "Applies the redaction over this area again";
    case "markup":
      return "Takes the redacted words out of this markup's text";
    case "scrub":
      // Names what goes if the fix says so, and otherwise falls back to a general sentence.
      return fix.removes ? `Removes ${fix.removes}` : "Blanks the redacted words in this part of the file";
    // Reached for a finding without a fix, for which the dialog shows no button.
    default:
      return "";
  }
}

/**
 * Makes a note a full sentence: "two pages were skipped" becomes "Two pages were skipped.", and a
 * full stop that is already there isn't doubled. An empty note would give a lone full stop, but
 * the dialog leaves those out beforehand.
 */
function asSentence(note: string): string {
  return `${note.charAt(0).toUpperCase()}${note.slice(1)}${note.endsWith(".") ? "" : "."}`;
}
