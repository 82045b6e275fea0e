/*
 * Collects PDF files, lets the person put them in order and joins them in that order. Picked and
 * dropped files both go through add, which opens them one at a time and appends each to sources;
 * combine hands the whole list to combineFiles and shows how far it is. While progress is not
 * null, the order is locked, drops are ignored and Cancel stops the run instead of closing the
 * dialog.
 */
import "../documentTools.css";
import { type CombineSource, combineFiles, openFileForCombine } from "@app/commands/document-tools/commands/combining";
import { openFileToolDialog } from "@app/commands/document-tools/commands/toolDialogs";
import { countText, formatFileSize } from "@app/model/wording";
import { Button } from "@app/widgets/button/Button";
import { FileButton } from "@app/widgets/button/FileButton";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Notice, Progress } from "@app/widgets/notices";
import { fileDrop } from "@app/widgets/view-aids/fileDrop";
import { limitFilePick } from "@app/widgets/view-aids/limitFilePick";
import { useFileReading } from "@app/widgets/view-aids/useFileReading";
import { COMBINE_LIMITS } from "@quorvel/editing/pages/files/combineFiles";
import { useRef, useState } from "react";
import { FileOrder } from "../FileOrder";

const LIMITS = {
  files: COMBINE_LIMITS.files,
  eachBytes: COMBINE_LIMITS.fileBytes,
  totalBytes: COMBINE_LIMITS.totalBytes,
};

const close = () => openFileToolDialog(null);

interface RunProgress {
  readonly done: number;
  readonly total: number;
  readonly name: string;
}

/** Joins files in the order that the person gives them. */
export function CombineDialog() {
  const [sources, setSources] = useState<readonly CombineSource[]>([]);
  const [progress, setProgress] = useState<RunProgress | null>(null);
  // Holds the controller of the run in progress and is null at other times, which is how cancel
  // tells the two cases apart. Nothing on screen depends on it, so it is no state.
  const run = useRef<AbortController | null>(null);
  // Counts up for each file that is tried, even one that then fails, so no two sources share an
  // id. The same file added twice gets two ids, and the loss notices can use them as keys.
  const lastId = useRef(0);

  const { isReading, problem, add } = useFileReading(async (files) => {
    // The number already listed goes along, so that the limit on files can cover earlier picks as
    // well as this one.
    const { kept, note } = limitFilePick(files, LIMITS, sources.length);
    const problems = note ? [note] : [];
    for (const file of kept) {
      try {
        const source = await openFileForCombine(file, ++lastId.current);
        // Added as soon as it is open, so the files before a failing one are kept. It builds on
        // the state at that moment, since the list may have been reordered while the file was
        // opening.
        setSources((before) => [...before, source]);
      } catch (error) {
        // One bad file leaves its message and the loop goes on with the next.
        problems.push((error as Error).message);
      }
    }
    return problems;
  });
  const combine = async () => {
    const control = new AbortController();
    run.current = control;
    // The empty name stands until the first report, so the text reads "0 of 3 files" with no comma
    // after it.
    setProgress({ done: 0, total: sources.length, name: "" });
    const isDone = await combineFiles(sources, {
      signal: control.signal,
      onProgress: (done, total, name) => setProgress({ done, total, name }),
    });
    run.current = null;
    setProgress(null);
    // A run that was not completed leaves the dialog open with its list, so it can be started
    // again.
    if (isDone) close();
  };
  // During a run this only aborts; the dialog is still there afterwards and a second press closes
  // it.
  const cancel = () => (run.current ? run.current.abort() : close());
  // The names are gathered so that one notice can warn of all signed files together.
  const signed = sources.filter((source) => source.signed).map(({ name }) => name);
  return (
    <DialogShell
      wide
      title="Combine files"
      onClose={cancel}
      outlivesDrawing
      holdsBackdrop={progress !== null || sources.length > 0}
      footer={
        <>
          <span className="quiet" role="status">
            {summaryOf(sources)}
          </span>
          <Button onClick={cancel}>Cancel</Button>
          <Button
            kind={sources.length > 0 ? "primary" : "plain"}
            busy={progress !== null}
            disabled={sources.length < 2 || isReading}
            onClick={() => void combine()}
          >
            Combine
          </Button>
        </>
      }
    >
      <div className="document-tool" {...fileDrop((files) => progress || add(files))}>
        <FileOrder label="Files to join" files={sources} disabled={progress !== null} onChange={setSources}>
          {({ pages, size }) => (
            <>
              <span className="quiet">{countText(pages, "page")}</span>
              <span className="quiet">{formatFileSize(size)}</span>
            </>
          )}
        </FileOrder>
        <div>
          <FileButton
            kind={sources.length > 0 ? "plain" : "primary"}
            icon="insertFile"
            label="Files to combine"
            accept="application/pdf,.pdf"
            multiple
            busy={isReading}
            disabled={progress !== null}
            onPick={add}
          >
            Add files
          </FileButton>
        </div>
        {problem && <Notice tone="error" text={problem} />}
        {sources.map(({ id, loss }) => loss && <Notice key={id} tone="warn" text={loss} />)}
        {signed.length > 0 && <Notice tone="warn" text={`The signature in ${signed.join(", ")} will not survive.`} />}
        {progress && (
          <Progress
            label="Combine progress"
            done={progress.done}
            total={progress.total}
            text={`${progress.done} of ${countText(progress.total, "file")}${progress.name && `, ${progress.name}`}`}
          />
        )}
      </div>
    </DialogShell>
  );
}

/**
 * Sums over the whole list: files of 3 and 5 pages are shown as 8 pages, with their sizes added in
 * the same way. An empty list gives the instruction instead of zeros.
 */
function summaryOf(sources: readonly CombineSource[]): string {
  if (sources.length === 0) return "Add the files to join, or drop them here";
  const pages = sources.reduce((total, source) => total + source.pages, 0);
  const size = sources.reduce((total, source) => total + source.size, 0);
  return `${countText(sources.length, "file")}, ${countText(pages, "page")}, ${formatFileSize(size)}`;
}
