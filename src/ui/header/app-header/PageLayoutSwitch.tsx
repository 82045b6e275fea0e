/*
 * Renders the choice of page arrangement twice from one list, as a row of buttons and as a single
 * button with a menu; both are in the tree at once. Neither keeps a choice of its own. The marked
 * entry is derived from the layout in the app store, and a choice goes out through setPageLayout.
 * The menu's open state is the shared popup named "layout".
 */
import { setPageLayout } from "@app/commands/markup-and-view/view";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { closePopup, togglePopup, useIsPopupOpen } from "@app/state/namedPopup";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Menu } from "@app/widgets/menu/Menu";
import { useRef } from "react";
import {
  PAGE_ARRANGEMENTS,
  type PageArrangement,
  pageArrangementOf,
  withArrangement,
} from "../../menus/commands/pageArrangement";
import { useIsReady } from "../useIsReady";
import { ViewChoices } from "../ViewChoices";

/** How the pages stand beside each other: a button for each way, or in a narrow window one with a list. */
export function PageLayoutSwitch() {
  const layout = useAppStore((state) => state.layout);
  const chosen = pageArrangementOf(layout);
  // Merges the arrangement into the current layout rather than replacing it, because the same
  // value also carries the transition. Setting the bare arrangement would lose whether the pages
  // scroll or turn.
  const choose = (arrangement: PageArrangement) => setPageLayout(withArrangement(layout, arrangement));
  return (
    <>
      <div className="unfolded">
        <ViewChoices label="Page layout" choices={PAGE_ARRANGEMENTS} chosen={chosen} onChoose={choose} />
      </div>
      <div className="folded">
        <FoldedLayout chosen={chosen} onChoose={choose} />
      </div>
    </>
  );
}

interface FoldedLayoutProps {
  readonly chosen: PageArrangement;
  readonly onChoose: (arrangement: PageArrangement) => void;
}

function FoldedLayout({ chosen, onChoose }: FoldedLayoutProps) {
  const button = useRef<HTMLButtonElement>(null);
  const isOpen = useIsPopupOpen("layout");
  const isReady = useIsReady();
  // An arrangement that is not in the list shows as the first entry, so the button has an icon and
  // a label as long as the list is not empty.
  const { label, icon } = PAGE_ARRANGEMENTS.find(({ id }) => id === chosen) ?? PAGE_ARRANGEMENTS[0]!;
  return (
    <>
      <BarButton
        ref={button}
        arrow
        icon={icon}
        label={`Page layout: ${label}`}
        opens={isOpen}
        disabled={!isReady}
        onClick={() => togglePopup("layout")}
      />
      {isOpen && (
        <Menu
          label="Page layout"
          rows={PAGE_ARRANGEMENTS.map((row) => ({ ...row, radio: true, checked: row.id === chosen }))}
          onPick={onChoose}
          onClose={closePopup}
          anchor={button}
        />
      )}
    </>
  );
}
