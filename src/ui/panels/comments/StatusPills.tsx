/*
 * Shows the statuses of one markup as pills and lets people change them in a menu. The pills are
 * worked out from the row's own status, the records stored with its annotation and the status sets
 * of the hub. Which menu is open is kept in the app store under a name with the markup's id. The
 * menu goes from the sets to the values of one, and a picked value goes through the engine to
 * chooseStatus, along with the author and the functions that store and share it.
 */
import { shareStatus } from "@app/collab/session/client/forPanels";
import { setMarkupStatus } from "@app/commands/markup-and-view/markups";
import type { MarkupRow } from "@app/model/markupRow";
import { chooseStatus } from "@app/model/review-statuses/chooseStatus";
import { currentStatusMap, type StatusPill, statusDisplay, statusPills } from "@app/model/review-statuses/statusPills";
import { readStatusRecords, type StatusRecord } from "@app/model/review-statuses/statusRecords";
import { menuStatusSets, NO_STATUS, reviewStatusSet } from "@app/model/review-statuses/statusSets";
import { statusTone } from "@app/model/review-statuses/statusTone";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine, storeInFront } from "@app/state/engine-access/adapterAccess";
import { hubStore } from "@app/state/hubStore";
import { togglePopup } from "@app/state/namedPopup";
import { useStore } from "@app/state/useStore";
import { moveFocus } from "@app/widgets/arrowKeys";
import { Icon } from "@app/widgets/Icon";
import { MenuButtonRow } from "@app/widgets/menu/Menu";
import { Popup } from "@app/widgets/popup/Popup";
import { StatusDot } from "@app/widgets/status";
import { statusRecordsKey } from "@quorvel/annotations/model/dataKeys";
import { type RefObject, useEffect, useRef, useState } from "react";

/**
 * Reads the store at the moment of the call and subscribes to nothing, so the records are as fresh
 * as the last render. Without a drawing in front or an annotation of that id, the reader is given
 * undefined.
 */
function recordsOf(id: string): StatusRecord[] {
  return readStatusRecords(storeInFront()?.get(id)?.data[statusRecordsKey]);
}

/** The statuses of a markup. Each opens the menu in which they are changed. */
export function StatusPills({ row }: { readonly row: MarkupRow }) {
  const sets = useStore(hubStore, ({ statusModels }) => statusModels);
  // The id in the name keeps the menus of other rows shut. All pills of this row toggle the same
  // name, so each of them opens and closes the one menu.
  const popup = `status-${row.id}`;
  const isOpen = useAppStore((state) => state.popup === popup);
  const room = useRef<HTMLDivElement>(null);
  const records = recordsOf(row.id);

  // A set that was put back to no status gives no pill, the same as one that was never used.
  const given = statusPills(row.status, records, sets).filter(({ value }) => value !== NO_STATUS);
  const [first, ...others] = given;
  // The review status needs no set name while it stands alone. As soon as another set has a value,
  // the label lists them all in the form "set: value", parted by commas.
  const isReviewAlone = first?.set === reviewStatusSet.id && others.length === 0;
  const summary = isReviewAlone ? statusDisplay(first) : given.map(fullText).join(", ");
  // The null stands for the one button that offers to set a status. It can only be in the first
  // place, which is why the later places may count on a pill.
  const shown = first ? given : [null];
  return (
    <div ref={room} className="status-pills">
      {shown.map((pill, at) => (
        <button
          // The first one stays when a status comes or goes: the focus is to return to it.
          key={at === 0 ? "first" : pill!.set}
          type="button"
          className={pill ? "chip" : "tbtn small"}
          title={pill ? fullText(pill) : "Set status"}
          aria-label={at === 0 ? `Status: ${summary || NO_STATUS}` : fullText(pill!)}
          aria-haspopup="menu"
          onClick={() => togglePopup(popup)}
        >
          {pill ? <StatusDot tone={pill.tone} /> : <Icon name="statusOpen" />}
          {pill && statusDisplay(pill)}
        </button>
      ))}
      {isOpen && <StatusMenu row={row} records={records} anchor={room} onClose={() => appStore.set({ popup: null })} />}
    </div>
  );
}

function fullText({ setName, value }: StatusPill): string {
  return `${setName}: ${value}`;
}

interface StatusMenuProps {
  readonly row: MarkupRow;
  readonly records: readonly StatusRecord[];
  readonly anchor: RefObject<Element | null>;
  readonly onClose: () => void;
}

/** The values of the one status set, or first the sets. */
function StatusMenu({ row, records, anchor, onClose }: StatusMenuProps) {
  const stored = useStore(hubStore, ({ statusModels }) => statusModels);
  const sets = menuStatusSets(stored);
  // Null means that the sets are listed. A single set is opened straight away, and the row that
  // leads back is then left out too.
  const [setId, setSetId] = useState(sets.length === 1 ? sets[0]!.id : null);
  const current = currentStatusMap(row.status, records);
  // If the chosen set disappears from the hub while the menu is open, nothing is found here and
  // the menu falls back to the list of sets.
  const set = sets.find(({ id }) => id === setId);
  const list = useRef<HTMLDivElement>(null);
  // The row that was picked has gone, and the focus with it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it follows the rows
  useEffect(() => {
    // This also runs when the menu opens, so the keys work from the start. The selector matches
    // the beginning of the role because the values are radio rows and the others are plain ones.
    list.current?.querySelector<HTMLElement>("[role^='menuitem']")?.focus();
  }, [setId]);

  const choose = (value: string) => {
    // The menu goes first, so it is closed whether or not the engine can carry out the change.
    onClose();
    if (!set) return;
    callEngine("Setting the status", (adapter) =>
      chooseStatus(row.id, set.id, value, {
        store: adapter.annotationStore(),
        author: appStore.get().author,
        setReviewStatus: setMarkupStatus,
        shareStatus,
      }),
    );
  };
  return (
    <Popup
      anchor={anchor}
      label={set?.name ?? "Status sets"}
      role="menu"
      onClose={onClose}
      className="menu status-menu"
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only listens to the keys of the menu's rows */}
      <div
        ref={list}
        onKeyDown={(event) => {
          // The rows are looked up at each key, since they are replaced when the menu changes
          // between sets and values.
          const rows = event.currentTarget.querySelectorAll<HTMLElement>("[role^='menuitem']");
          moveFocus(event, [...rows], "down");
        }}
      >
        {!set &&
          sets.map(({ id, name }) => {
            // A set without a record gives undefined and one that was reset gives the no-status
            // value; neither leaves a hint beside the name.
            const value = current.get(id);
            const row = { id, label: name, hint: value === NO_STATUS ? undefined : value };
            return <MenuButtonRow key={id} row={row} onPick={() => setSetId(id)} />;
          })}
        {set && sets.length > 1 && (
          <MenuButtonRow row={{ id: "back", label: set.name, icon: "backward" }} onPick={() => setSetId(null)} />
        )}
        {set?.values.map((value) => (
          <div key={value} className="status-row">
            <StatusDot tone={statusTone(set.id, value)} />
            <MenuButtonRow
              row={{ id: value, label: value, radio: true, checked: (current.get(set.id) ?? NO_STATUS) === value }}
              onPick={() => choose(value)}
            />
          </div>
        ))}
      </div>
    </Popup>
  );
}
