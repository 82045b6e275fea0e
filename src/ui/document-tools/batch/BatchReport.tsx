/*
 * Shows the records of a batch run while they arrive and offers the results for saving once it has
 * ended. Results still held as bytes are saved as one file or as a zip, unless the run put them in
 * a folder already; the text and CSV reports are made from the same records. Whether the results
 * were saved is kept by the parent, which learns of it through onSaved.
 */
import {
  batchReportCsv,
  batchSummary,
  batchTextReport,
  type FileRecord,
  fileSizeText,
} from "@app/commands/document-tools/batch-runner/batchRecords";
import { folderFileName } from "@app/commands/document-tools/batch-runner/outputNames";
import { downloadBlob, keepCsv } from "@app/drawings/exporting/downloads";
import { keepCopy } from "@app/drawings/exporting/keepCopy";
import { uniqueName } from "@app/model/uniqueName";
import { countText } from "@app/model/wording";
import { Button } from "@app/widgets/button/Button";
import { Notice } from "@app/widgets/notices";
import { storedZip } from "@quorvel/core/zip/storedZip";
import { useEffect, useRef, useState } from "react";
import type { BatchState } from "./useBatchRun";

interface BatchReportProps {
  readonly state: BatchState;
  readonly isSaved: boolean;
  readonly onSaved: () => void;
}

/** What came of each file, and its results where they aren't saved yet. */
export function BatchReport({ state, isSaved, onSaved }: BatchReportProps) {
  const { records, isRunning, total, savedIn, actionName, drawing } = state;
  const report = useRef<HTMLElement>(null);
  // Scrolls once per mount, not with each new record, so the list doesn't pull the view along
  // during a run.
  useEffect(() => {
    report.current?.scrollIntoView({ block: "end" });
  }, []);
  const [problem, setProblem] = useState<string | null>(null);
  // Failed files and those already written elsewhere may have no output, so this can be shorter
  // than records. The button's wording and the choice between file and zip go by this list.
  const results = records.flatMap(({ outName, output }) => (output ? [{ name: outName, bytes: output }] : []));
  const hasDone = records.some(({ status }) => status === "done");
  const summary = isRunning ? `${records.length} of ${countText(total, "file")} finished` : batchSummary(records);
  const save = async () => {
    setProblem(null);
    try {
      // Names and results keep the same order, as the zip pairs them by index. Filtering or
      // sorting one of them alone would put bytes under a wrong name.
      const names = resultNames(results.map(({ name }) => name));
      const isKept = await (results.length === 1
        ? keepCopy(drawing, results[0].bytes, names[0])
        : keepCopy(
            drawing,
            storedZip(results.map(({ bytes }, index) => ({ name: names[index], bytes }))),
            "Batch results.zip",
            "zip",
          ));
      // A false answer means that nothing was kept: the results stay unsaved, the button stays
      // usable and the dialog still asks before closing.
      if (isKept) onSaved();
    } catch (error) {
      setProblem((error as Error).message);
    }
  };
  const saveTable = () =>
    keepCsv(batchReportCsv(records), "Batch report.csv", null).catch((error: Error) => setProblem(error.message));
  return (
    <section ref={report} className="report">
      <h3 role="status">{savedIn && hasDone ? `${summary}, saved in ${savedIn}` : summary}</h3>
      <ul className="rules" aria-label="Results">
        {records.map((record, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: files of one name may come from several folders, and rows never move
          <li key={index} className={record.status}>
            <div>
              <strong>{record.name}</strong>
              {` - ${fileSizeText(record)}${record.savedAs ? ` - saved as ${record.savedAs}` : ""}`}
              {record.steps.map((step, place) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: the same step may be there twice
                <p key={place} className={toneOf(step)}>
                  {`${step.step}: ${step.status} - ${step.note}`}
                </p>
              ))}
            </div>
          </li>
        ))}
      </ul>
      {problem && <Notice tone="error" text={problem} />}
      {!isRunning && (
        <div className="line">
          {!savedIn && (
            <Button kind="primary" disabled={results.length === 0 || isSaved} onClick={() => void save()}>
              {isSaved ? "Saved" : results.length > 1 ? "Download zip" : "Download file"}
            </Button>
          )}
          <Button
            onClick={() => downloadBlob(batchTextReport(actionName, records), "Batch report.txt", "text/plain", null)}
          >
            Report (text)
          </Button>
          <Button onClick={() => void saveTable()}>Report (CSV)</Button>
        </div>
      )}
    </section>
  );
}

/** Of opening a file only faults are told. */
function toneOf({ step, status }: FileRecord["steps"][number]): string {
  // Failure goes before the step's name, so a failed "Open" is an error, while an "Open" with
  // another status is a warning. Other steps are quiet.
  if (status === "failed") return "error";
  return step === "Open" ? "warn" : "quiet";
}

/** Names that can stand in one archive: inputs of one name may come from several folders. */
function resultNames(names: readonly string[]): string[] {
  // One set serves the whole list, so that each name is compared with those before it. Nothing is
  // added to it here: that is left to uniqueName, on which distinct names in the zip depend.
  const taken = new Set<string>();
  return names.map((name) => uniqueName(folderFileName(name), taken));
}
