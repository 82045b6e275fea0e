/*
 * Joins two stores in one toggle button: the app store tells whether the document is ready, the
 * viewer store whether a comparison runs and which dialog is open.
 */
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useIsComparing } from "@app/state/viewer-store/useViewerStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { closeCompare } from "../comparison/closeCompare";

/** Opens the dialog that starts a comparison, or ends the one that is running. */
export function CompareButton() {
  const isComparing = useIsComparing();
  // Being ready matters for starting only; a running comparison can be closed in any phase of the
  // document.
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  return (
    <span data-help="compare">
      <BarButton
        icon="compare"
        label="Compare"
        help={isComparing ? "Close compare" : "Compare with another issue"}
        pressed={isComparing}
        disabled={!isReady && !isComparing}
        onClick={() => (isComparing ? closeCompare() : viewerStore.set({ dialog: "compare" }))}
      />
    </span>
  );
}
