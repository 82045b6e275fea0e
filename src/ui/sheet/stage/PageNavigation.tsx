import { useAppStore } from "@app/state/app-store/useAppStore";
import { goTo } from "@app/state/engine-access";
import { BarButton } from "@app/widgets/bar-controls";
import { TypedField } from "@app/widgets/field";
import { parsePageTarget } from "../popups/parsePageTarget";

/** Goes through the sheets: one by one, or to the one whose name or number is typed. */
export function PageNavigation() {
  const pages = useAppStore(({ doc }) => doc.pages);
  const page = useAppStore((state) => state.page);
  const labels = pages.map(({ label }) => label);
  const label = labels[page - 1];
  const read = (text: string) => {
    const target = parsePageTarget(text, pages.length, labels);
    return target.ok ? target.page + 1 : null;
  };
  return (
    <nav className="page-nav" aria-label="Pages">
      <BarButton icon="chevronLeft" label="Previous page" disabled={page <= 1} onClick={() => goTo(page - 1)} />
      <TypedField
        small
        label="Page"
        title="Page name or number"
        // A sheet without a name of its own is called by its number, which stands beside the field.
        value={label && label !== `Sheet ${page}` ? label : String(page)}
        read={read}
        onCommit={goTo}
      />
      <span className="place">
        {page} / {pages.length}
      </span>
      <BarButton icon="chevronRight" label="Next page" disabled={page >= pages.length} onClick={() => goTo(page + 1)} />
    </nav>
  );
}
