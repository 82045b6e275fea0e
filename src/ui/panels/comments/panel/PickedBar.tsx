/*
 * Shows a toolbar for the selected markups: how many there are, a menu that sets their status, and
 * buttons to style, group or delete them. It keeps no state of its own. The length of the
 * selection in the app store decides which controls are enabled, and the commands are called
 * without ids, so the bar never says which markups are meant.
 */
import { deleteSelection, groupSelection, showLeftPanel, updateSelectedMarkups } from "@app/commands/markup-and-view";
import { setMultiSelect } from "@app/markuplist/comments/commentPanelStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { BarButton } from "@app/widgets/bar-controls";
import { Button } from "@app/widgets/button";
import { MenuButton } from "@app/widgets/menu";
import { REVIEW_STATUS_NAMES, REVIEW_STATUSES } from "@quorvel/annotations/model/markupRecord";

/** What can be done with the markups that are picked in the list. */
export function PickedBar() {
  const count = useAppStore(({ selection }) => selection.length);
  // Group has its own limit of two, so with one markup picked the others work and Group doesn't.
  const isNone = count === 0;
  return (
    <div className="picked-bar" role="toolbar" aria-label="Picked markups">
      <span className="fill">{count} picked</span>
      <MenuButton
        label="Status"
        word="Status"
        disabled={isNone}
        rows={REVIEW_STATUSES.map((status) => ({ id: status, label: REVIEW_STATUS_NAMES[status] }))}
        onPick={(status) => updateSelectedMarkups({ status })}
      />
      <BarButton icon="palette" label="Style" disabled={isNone} onClick={() => showLeftPanel("style")} />
      <BarButton icon="group" label="Group" disabled={count < 2} onClick={groupSelection} />
      <BarButton icon="trash" label="Delete" disabled={isNone} onClick={deleteSelection} />
      <Button onClick={() => setMultiSelect(false)}>Done</Button>
    </div>
  );
}
