import { pageEditStore } from "@app/commands/content/redaction-marks/pageEditStore";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Notice } from "@app/widgets/notices";
import { useEffect, useState } from "react";

const cancel = () => pageEditStore.set({ confirm: null });

/** The last question before content is removed for good. */
export function ConfirmRedaction({ ids }: { readonly ids: readonly string[] }) {
  const [isSigned, setIsSigned] = useState(false);
  useEffect(() => {
    import("@app/commands/pages/command-frame/changeDrawing").then(
      ({ openDocumentIsSigned }) => openDocumentIsSigned().then(setIsSigned),
      (error) => reportEngineFailure("Redaction", error),
    );
  }, []);
  const apply = () => {
    cancel();
    // Large, and needed only now.
    import("@app/commands/content/redaction-marks/applying").then(
      ({ applyRedactionMarks }) => applyRedactionMarks(ids),
      (error) => reportEngineFailure("Redaction", error),
    );
  };
  return (
    <DialogShell
      title={`Redact ${ids.length} ${ids.length === 1 ? "area" : "areas"}`}
      onClose={cancel}
      isQuestion
      outlivesDrawing={false}
      footer={
        <DialogButtons danger onCancel={cancel} onClick={apply}>
          Redact
        </DialogButtons>
      }
    >
      <Notice
        tone="warn"
        text="Text, drawing and images under the marks are removed from the file, with any markups on them. This cannot be undone."
      />
      {isSigned && <Notice tone="warn" text="This drawing is signed. Its signatures are removed, too." />}
    </DialogShell>
  );
}
