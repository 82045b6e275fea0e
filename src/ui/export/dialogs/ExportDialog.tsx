import "../../document-tools/documentTools.css";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { Button } from "@app/widgets/button";
import { DialogShell } from "@app/widgets/dialog-shell";
import { Choice, Field } from "@app/widgets/field";
import { Progress } from "@app/widgets/notices";
import { useState } from "react";
import { EXPORT_FORMATS, type ExportFormat, exportDrawing } from "../exportDrawing";
import { useExportRun } from "./useExportRun";

const FORMATS = Object.entries(EXPORT_FORMATS).map(([value, { label }]) => ({ value: value as ExportFormat, label }));

/** Saves the drawing as a file for other programs. */
export function ExportDialog() {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const { running, start, close } = useExportRun();
  const [format, setFormat] = useState<ExportFormat>("docx");
  return (
    <DialogShell
      title="Export"
      onClose={close}
      holdsBackdrop={running !== null}
      footer={
        <>
          <span className="fill" />
          <Button onClick={close}>Cancel</Button>
          <Button
            kind="primary"
            busy={running !== null}
            disabled={!isReady || isBusy}
            onClick={() => void start((run) => exportDrawing(format, run))}
          >
            {running ? "Exporting" : "Export"}
          </Button>
        </>
      }
    >
      <div className="document-tool">
        <Field label="Format">
          <Choice label="Format" value={format} choices={FORMATS} disabled={running !== null} onChange={setFormat} />
        </Field>
        {running && running.count > 0 && (
          <Progress
            label={`Page ${running.done + 1} of ${running.count}`}
            text=""
            done={running.done}
            total={running.count}
          />
        )}
      </div>
    </DialogShell>
  );
}
