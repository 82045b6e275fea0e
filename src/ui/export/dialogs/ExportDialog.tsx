/*
 * Asks for a format and hands it to `exportDrawing` through `start` of `useExportRun`, which also
 * supplies the closing and the progress. While `running` isn't null, the format is locked, the
 * button is busy and the pages done are shown.
 */
import "../../document-tools/documentTools.css";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { useState } from "react";
import { EXPORT_FORMATS, type ExportFormat, exportDrawing } from "../exportDrawing";
import { PageProgress } from "./PageChoice";
import { useExportRun } from "./useExportRun";

/**
 * Built once from `EXPORT_FORMATS`, so a format added there appears here by itself. The cast is
 * needed because `Object.entries` types its keys as plain strings.
 */
const FORMATS = Object.entries(EXPORT_FORMATS).map(([value, { label }]) => ({ value: value as ExportFormat, label }));

/** Saves the drawing as a file for other programs. */
export function ExportDialog() {
  // Closing goes through the run's own `close`, for "Cancel" as well as for the shell.
  const { running, canStart, start, close } = useExportRun();
  const [format, setFormat] = useState<ExportFormat>("docx");
  return (
    <DialogShell
      title="Export"
      onClose={close}
      holdsBackdrop={running !== null}
      footer={
        <DialogButtons
          onCancel={close}
          busy={running !== null}
          disabled={!canStart}
          onClick={() => void start((run) => exportDrawing(format, run))}
        >
          {running ? "Exporting" : "Export"}
        </DialogButtons>
      }
    >
      <div className="document-tool">
        <Field label="Format">
          <Choice label="Format" value={format} choices={FORMATS} disabled={running !== null} onChange={setFormat} />
        </Field>
        {running && <PageProgress running={running} />}
      </div>
    </DialogShell>
  );
}
