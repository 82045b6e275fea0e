import { useDrawingSet, useSetPosition } from "@app/commands/drawing-set/open-set/openSet";
import { goToSheet } from "@app/commands/drawing-set/open-set/visiting";
import type { SheetRecord } from "@app/state/app-store/appState";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { goTo } from "@app/state/engine-access/engineCommands";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { useUntilReady } from "@app/state/useOfDrawing";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { TypedField } from "@app/widgets/field/TypedField";
import { focusDrawing } from "@app/widgets/view-aids/drawingPlace";
import { parsePageTarget } from "../popups/parsePageTarget";

/**
 * Goes through the sheets: one by one, or to the one whose name or number is typed. With a set open, that leads on into
 * its other drawings.
 */
export function PageNavigation() {
  const isWaiting = useAppStore(({ doc }) => doc.phase === "loading");
  const place = useUntilReady(usePlace());
  return place.pages.length > 0 && <Navigation {...place} isWaiting={isWaiting} />;
}

interface Place {
  readonly pages: readonly SheetRecord[];
  readonly page: number;
  /** Empty while the names of the sheets aren't known. */
  readonly number: string;
}

function usePlace(): Place {
  const pages = useAppStore(({ doc }) => doc.pages);
  const page = useAppStore((state) => state.page);
  const number = usePagePanelStore(({ knowsLabels }) => (knowsLabels ? String(page) : ""));
  return { pages, page, number };
}

/** While one drawing makes room for the next, it stays as it is and does nothing. */
function Navigation({ pages, page, number, isWaiting }: Place & { readonly isWaiting: boolean }) {
  const labels = pages.map(({ label }) => label);
  const label = labels[page - 1];
  const { setPage } = useSetPosition();
  const sheetCount = useDrawingSet().rows.length;
  const isFirst = setPage === null ? page <= 1 : setPage <= 1;
  const isLast = setPage === null ? page >= pages.length : setPage >= sheetCount;
  const go = (to: number) => isWaiting || goTo(to);
  const read = (text: string) => {
    if (isWaiting) return null;
    const target = parsePageTarget(text, pages.length, labels);
    if (target.ok) return () => goTo(target.page + 1);
    return setPage === null ? null : () => goToSheet(text);
  };
  return (
    <nav className="page-nav" aria-label="Pages" data-waiting={isWaiting || undefined}>
      <BarButton icon="chevronLeft" label="Previous page" disabled={isFirst} onClick={() => go(page - 1)} />
      <TypedField
        small
        label="Page"
        title="Page name or number"
        // A sheet without a name of its own is called by its number, once that is sure.
        value={label && label !== `Sheet ${page}` ? label : number}
        read={read}
        onCommit={(show) => show()}
        onDone={focusDrawing}
      />
      <span className="place">
        {page} / {pages.length}
      </span>
      <BarButton icon="chevronRight" label="Next page" disabled={isLast} onClick={() => go(page + 1)} />
    </nav>
  );
}
