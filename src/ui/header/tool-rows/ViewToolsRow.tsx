/*
 * Draws the toolbar of the view tab: two groups of choices for the page layout, and two buttons
 * that turn the view. Both groups work on the one layout in the app store. A choice goes out
 * through `setPageLayout` and comes back as the next `layout`, so no state is held here.
 */
import { rotateView, setPageLayout } from "@app/commands/markup-and-view/view";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Toolbar } from "@app/widgets/bar-controls/Toolbar";
import {
  PAGE_ARRANGEMENTS,
  PAGE_TRANSITIONS,
  pageArrangementOf,
  pageTransitionOf,
  withArrangement,
  withTransition,
} from "../../menus/commands/pageArrangement";
import { useIsReady } from "../useIsReady";
import { ViewChoices } from "../ViewChoices";

/** How the pages are shown. */
export function ViewToolsRow() {
  // The whole layout is needed, not just the two chosen values, because each choice builds the
  // next layout from this one.
  const layout = useAppStore((state) => state.layout);
  const isReady = useIsReady();
  return (
    <Toolbar label="View tools">
      <ViewChoices
        worded
        label="Layout"
        choices={PAGE_ARRANGEMENTS}
        chosen={pageArrangementOf(layout)}
        onChoose={(arrangement) => setPageLayout(withArrangement(layout, arrangement))}
      />
      <i className="divider" />
      <ViewChoices
        worded
        label="Page transition"
        choices={PAGE_TRANSITIONS}
        chosen={pageTransitionOf(layout)}
        onChoose={(transition) => setPageLayout(withTransition(layout, transition))}
      />
      <i className="divider" />
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms */}
      <div className="view-choices" role="group" aria-label="Rotate">
        <TurnButton degrees={90} isReady={isReady} />
        <TurnButton degrees={-90} isReady={isReady} />
      </div>
    </Toolbar>
  );
}

/**
 * The sign alone picks label and icon: 90 is clockwise, -90 counterclockwise. The type admits no
 * other value, so zero needs no case.
 */
function TurnButton({ degrees, isReady }: { readonly degrees: 90 | -90; readonly isReady: boolean }) {
  const label = degrees > 0 ? "Rotate clockwise" : "Rotate counterclockwise";
  const icon = degrees > 0 ? "rotatePageCw" : "rotatePageCcw";
  return <BarButton icon={icon} label={label} word={label} disabled={!isReady} onClick={() => rotateView(degrees)} />;
}
