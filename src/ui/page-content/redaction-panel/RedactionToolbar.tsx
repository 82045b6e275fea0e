import "./redaction.css";
import { askToRedact, setOverlayOptions } from "@app/commands/content/redaction-marks/marks";
import { pageEditStore } from "@app/commands/content/redaction-marks/pageEditStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { showRightPanel } from "@app/state/sidePanels";
import { useStore } from "@app/state/useStore";
import { ColourInput } from "@app/ui/panels/style/form/ColourInput";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { OverlayTextOptions, RedactionCodesButton } from "./OverlayControls";
import { useRedactingText } from "./useRedactingText";

/** The rest of the Redact tab's tools; on the Edit tab it tells which change is being made. */
export function RedactionToolbar() {
  const ribbon = useAppStore((state) => state.ribbon);
  const busy = useStore(pageEditStore, (state) => state.busy);
  if (ribbon === "redact") return <RedactTools />;
  return ribbon === "edit" && busy ? (
    <span className="quiet" role="status">
      {busy}
    </span>
  ) : null;
}

function RedactTools() {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const hasPanel = useAppStore(({ panels }) => panels.right === "redaction");
  const { text, fill, textColour } = useStore(pageEditStore, ({ overlay }) => overlay);
  return (
    <>
      <BarButton
        icon="redactPages"
        label="Redact pages"
        disabled={!isReady}
        onClick={() => pageEditStore.set({ pageDialog: true })}
      />
      <BarButton
        icon="redactList"
        label="Marks and search"
        pressed={hasPanel}
        disabled={!isReady}
        onClick={() => showRightPanel("redaction", true)}
      />
      <i className="divider" />
      <label className="redaction-field" title="Text printed on the black box, e.g. REDACTED">
        <span>Box text</span>
        <input
          className="input"
          aria-label="Box text on new marks"
          placeholder="e.g. REDACTED"
          value={text}
          onChange={(event) => setOverlayOptions({ text: event.target.value })}
        />
      </label>
      <RedactionCodesButton />
      <OverlayTextOptions />
      <span className="redaction-field">
        <span aria-hidden="true">Fill</span>
        <ColourInput
          label="Fill after redaction"
          value={fill}
          onPick={(colour) => setOverlayOptions({ fill: colour })}
        />
      </span>
      <span className="redaction-field">
        <span aria-hidden="true">Text</span>
        <ColourInput
          label="Overlay text colour"
          value={textColour}
          onPick={(colour) => setOverlayOptions({ textColour: colour })}
        />
      </span>
      {!hasPanel && (
        <>
          <i className="divider" />
          <ApplyButton isReady={isReady} />
        </>
      )}
    </>
  );
}

function ApplyButton({ isReady }: { readonly isReady: boolean }) {
  const count = useStore(pageEditStore, ({ marks }) => marks.length);
  const busy = useStore(pageEditStore, (state) => state.busy);
  const redacting = useRedactingText();
  return (
    <Button kind="primary" disabled={!isReady || count === 0 || busy !== null} onClick={() => askToRedact(null)}>
      {busy === "Redaction" ? redacting : count > 0 ? `Apply ${count}` : "Apply"}
    </Button>
  );
}
