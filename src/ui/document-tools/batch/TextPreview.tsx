/*
 * Searches the chosen files, or the drawing in front, for the text of a step and lists where it
 * stands, without changing anything. The button calls search, which clears the old result and
 * waits for previewOf; that checks the input, then loads and searches the files one after another.
 * What it throws becomes a message for the parent.
 */
import type { BatchFile } from "@app/commands/document-tools/batch-runner/runBatch";
import { checkBatchFiles } from "@app/commands/document-tools/batch-runner/runBatch";
import type { BatchStep } from "@app/commands/document-tools/steps/stepTools";
import { countText } from "@app/model/wording";
import { Button } from "@app/widgets/button/Button";
import { useState } from "react";
import { openDrawingFile } from "./openDrawingFile";

interface TextPreviewProps {
  readonly step: BatchStep;
  /** Null for the drawing in front. */
  readonly files: readonly BatchFile[] | null;
  readonly disabled: boolean;
  readonly onMessage: (message: string | null) => void;
}

interface Preview {
  readonly summary: string;
  readonly rows: readonly string[];
}

/** Shows where a text stands before it is changed. */
export function TextPreview({ step, files, disabled, onMessage }: TextPreviewProps) {
  const [preview, setPreview] = useState<Preview | null>(null);
  const [isSearching, setIsSearching] = useState(false);
  const search = async () => {
    onMessage(null);
    // The old matches go before the search begins, so they do not stay on show while it runs or
    // after it fails.
    setPreview(null);
    setIsSearching(true);
    try {
      setPreview(await previewOf(step, files));
    } catch (error) {
      onMessage((error as Error).message);
    } finally {
      setIsSearching(false);
    }
  };
  return (
    <section>
      <Button icon="search" busy={isSearching} disabled={disabled} onClick={() => void search()}>
        Preview matches
      </Button>
      {preview && (
        <>
          <p role="status">{preview.summary}</p>
          <pre>{preview.rows.join("\n")}</pre>
        </>
      )}
    </section>
  );
}

async function previewOf({ options }: BatchStep, files: readonly BatchFile[] | null): Promise<Preview> {
  const wanted = { find: String(options.find), caseSensitive: options.caseSensitive === true };
  // An empty text is refused before the search code is loaded or a file is opened.
  if (!wanted.find) throw new Error("Type the text to find");
  const { findText } = await import("@app/commands/document-tools/steps/textReplacement");
  const searched = files ?? [await openDrawingFile()];
  const problem = checkBatchFiles(searched);
  if (problem) throw new Error(problem);
  const rows: string[] = [];
  let [total, withMatches] = [0, 0];
  for (const { name, load } of searched) {
    // Each file has its own try, so one that fails leaves a row saying so and the rest are still
    // searched. It still counts in the number of files in the summary.
    try {
      const found = await findText(await load(), wanted);
      if (found.some(({ count }) => count > 0)) withMatches++;
      for (const { page, count, context } of found) {
        total += count;
        // One row stands for all matches of an entry: a count of 3 on page 2 of a.pdf adds 3 to
        // the total and gives "a.pdf, page 2 (3): " and the context.
        rows.push(`${name}, page ${page}${count > 1 ? ` (${count})` : ""}: ${context}`);
      }
    } catch {
      rows.push(`${name}: Could not be read as a PDF`);
    }
  }
  const matches = total === 1 ? "1 match" : `${total} matches`;
  return { summary: `${matches} in ${withMatches} of ${countText(searched.length, "file")}`, rows };
}
