import "./documentTools.css";
import { makePortfolio } from "@app/commands/document-tools/commands/portfolios";
import { openFileToolDialog } from "@app/commands/document-tools/commands/toolDialogs";
import { bytesForOthers } from "@app/drawings/exporting/presentFiles";
import { isPdfFile } from "@app/model/pdfFiles";
import { countText, formatFileSize, shortenName } from "@app/model/wording";
import { Button } from "@app/widgets/button/Button";
import { FileButton } from "@app/widgets/button/FileButton";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Notice } from "@app/widgets/notices";
import { fileDrop } from "@app/widgets/view-aids/fileDrop";
import { limitFilePick } from "@app/widgets/view-aids/limitFilePick";
import { useFileReading } from "@app/widgets/view-aids/useFileReading";
import { folderParts, PORTFOLIO_LIMITS, type PortfolioFile } from "@quorvel/editing/pages/files/portfolio";
import { useRef, useState } from "react";
import { FileOrder } from "./FileOrder";

const MAX_FOLDER_TEXT = 240;

interface PortfolioRow {
  readonly id: number;
  readonly name: string;
  readonly size: number;
  /** The file's media type; it may be empty. */
  readonly type: string;
  readonly modified: Date;
  readonly bytes: Uint8Array;
  readonly folder: string;
}

const close = () => openFileToolDialog(null);
const totalSize = (rows: readonly PortfolioRow[]) => rows.reduce((total, { size }) => total + size, 0);

/** Gathers files of any kind in one PDF. */
export function PortfolioDialog() {
  const [rows, setRows] = useState<readonly PortfolioRow[]>([]);
  const [coverId, setCoverId] = useState<number | null>(null);
  const [isRunning, setIsRunning] = useState(false);
  const lastId = useRef(0);

  const cover = rows.find(({ id }) => id === coverId) ?? null;
  const members = rows.filter((row) => row !== cover);
  const folderProblem = members.map(({ folder }) => checkPortfolioFolder(folder)).find(Boolean) ?? null;
  const pdfs = rows.filter(isPdfFile);

  const { isReading, problem, add } = useFileReading(async (files) => {
    const limits = { ...PORTFOLIO_LIMITS, totalBytes: PORTFOLIO_LIMITS.totalBytes - totalSize(rows) };
    const { kept, note } = limitFilePick(files, limits, rows.length);
    const problems = note ? [`${note}.`] : [];
    const added: PortfolioRow[] = [];
    const { hiddenInsideText } = await import("@app/drawings/exporting/hiddenInFile");
    for (const file of kept) {
      try {
        const bytes = await bytesForOthers(file);
        const folder = file.webkitRelativePath.split("/").slice(0, -1).join("/");
        const { name, type } = file;
        const modified = new Date(file.lastModified);
        const hidden = await hiddenInsideText(name, bytes);
        if (hidden) problems.push(hidden);
        added.push({ id: ++lastId.current, name, size: bytes.length, type, modified, bytes, folder });
      } catch {
        problems.push(`${shortenName(file.name)} could not be read.`);
      }
    }
    setRows((before) => [...before, ...added]);
    return problems;
  });
  const create = async () => {
    setIsRunning(true);
    const files = members.map(({ name, bytes, type, modified, folder }): PortfolioFile => {
      return { name, data: bytes, mime: type, modified, folder };
    });
    const isMade = await makePortfolio(files, cover?.bytes);
    setIsRunning(false);
    if (isMade) close();
  };
  return (
    <DialogShell
      wide
      title="Create PDF portfolio"
      onClose={close}
      outlivesDrawing
      holdsBackdrop={rows.length > 0}
      footer={
        <>
          <span className="quiet" role="status">
            {rows.length > 0
              ? `${countText(rows.length, "file")}, ${formatFileSize(totalSize(rows))}`
              : "Add the files, or drop them here"}
          </span>
          <Button onClick={close}>Cancel</Button>
          <Button
            kind={rows.length > 0 ? "primary" : "plain"}
            busy={isRunning}
            disabled={members.length === 0 || isReading || folderProblem !== null}
            onClick={() => void create()}
          >
            Create
          </Button>
        </>
      }
    >
      <div className="document-tool" {...fileDrop((files) => isRunning || add(files))}>
        <FileOrder label="Files of the portfolio" files={rows} disabled={isRunning} onChange={setRows}>
          {(row, index) => (
            <>
              <span className="quiet">{formatFileSize(row.size)}</span>
              <input
                className="input small"
                placeholder="Folder"
                aria-label={`Folder for ${row.name}`}
                title="Folder in the portfolio, such as Drawings/Level 1; empty for the top"
                maxLength={MAX_FOLDER_TEXT}
                value={row.folder}
                aria-invalid={checkPortfolioFolder(row.folder) !== null || undefined}
                disabled={isRunning}
                autoComplete="off"
                onChange={({ target }) => setRows(rows.with(index, { ...row, folder: target.value }))}
              />
            </>
          )}
        </FileOrder>
        <div className="line">
          <FileButton
            icon="insertFile"
            label="Files for the portfolio"
            multiple
            busy={isReading}
            disabled={isRunning}
            onPick={add}
          >
            Add files
          </FileButton>
          <FileButton
            icon="folderPlus"
            label="Folder for the portfolio"
            isFolder
            multiple
            disabled={isRunning || isReading}
            onPick={add}
          >
            Add folder
          </FileButton>
        </div>
        {pdfs.length > 0 && (
          <Field label="Cover page">
            <Choice
              label="Cover page"
              value={cover?.id ?? 0}
              disabled={isRunning}
              choices={[
                { value: 0, label: "Standard cover" },
                ...pdfs.map(({ id, name }) => ({ value: id, label: shortenName(name) })),
              ]}
              onChange={(id) => setCoverId(id || null)}
            />
          </Field>
        )}
        {folderProblem && <Notice tone="error" text={folderProblem} />}
        {problem && <Notice tone="error" text={problem} />}
      </div>
    </DialogShell>
  );
}

/** The sentence that says what is wrong with a typed folder; null for one that can be made. Empty is the top. */
export function checkPortfolioFolder(folder: string): string | null {
  const names = folder.split(/[/\\]/).map((name) => name.trim());
  if (names.some((name) => name === "." || name === ".." || name.includes(":"))) {
    return 'A folder name cannot be "." or "..", or hold a colon.';
  }
  const isDeep = folderParts(folder).length > PORTFOLIO_LIMITS.folderDepth;
  return isDeep ? `A folder can be at most ${PORTFOLIO_LIMITS.folderDepth} levels deep.` : null;
}
