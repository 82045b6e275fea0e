/*
 * Shows the contents of a folder, or what a search found, as a table with ticks, sortable headings
 * and a menu for each item. The table holds neither the ticks nor the sorting: both come in as
 * props, and clicks go back through `onSelect` and `onSort`. It gathers the email, the accounts
 * and the sent envelopes once and hands them to the rows, where `itemMenu` turns them into actions
 * and `stateText` into the State column. The envelope of a row is found by its `fileId`.
 */
import type { Project } from "@app/model/hub/project";
import { useHubStore } from "@app/state/hubStore";
import { MenuButton } from "@app/widgets/menu/MenuButton";
import { ListRow, ListTable, type TableColumn } from "@app/widgets/table/ListTable";
import { type Dispatch, memo, type SetStateAction, useCallback, useEffect, useState } from "react";
import { envelopeStatusText, envelopes, type SentEnvelope } from "../../cloud/eSignature";
import type { LibraryItem } from "../../library/store/libraryItems";
import type { SortKey } from "../../library/store/librarySorting";
import { normaliseEmail } from "../../namesAndJoinCodes";
import { checkoutOf } from "../../projects/projectModel";
import { whenText } from "../../whenText";
import { sizeText } from "../shared/sizeText";
import { type ItemSurroundings, itemMenu, openItem } from "./itemMenu";
import type { LibraryRow } from "./readFolder";

export interface Sorting {
  readonly sort: SortKey;
  readonly descending: boolean;
}

interface LibraryTableProps {
  readonly project: Project | null;
  readonly rows: readonly LibraryRow[];
  /** The ids of the ticked items. */
  readonly selected: ReadonlySet<string>;
  /**
   * Takes an updater as well as a value, so a row can be toggled from the newest set without the
   * table's callback depending on `selected`.
   */
  readonly onSelect: Dispatch<SetStateAction<ReadonlySet<string>>>;
  /** What was found stands in the order of how well it fits. */
  readonly sorting: Sorting | null;
  readonly onSort: (sorting: Sorting) => void;
}

const SORTED: readonly { readonly key: SortKey; readonly text: string }[] = [
  { key: "name", text: "Name" },
  { key: "modified", text: "Modified" },
  { key: "size", text: "Size" },
];

export function LibraryTable({ project, rows, selected, onSelect, sorting, onSort }: LibraryTableProps) {
  const accounts = useHubStore((hub) => hub.accounts);
  const email = useHubStore(({ profile }) => profile.email);
  // Envelopes are asked for only while a DocuSign account is among the accounts; otherwise the
  // list is emptied and no row shows a signature.
  const sent = useEnvelopes(accounts.some(({ service }) => service === "docusign"));
  // Judged by the rows shown, not by the size of `selected`. With no rows `every` gives true, so
  // an empty table counts as fully ticked.
  const isAll = rows.every(({ item }) => selected.has(item.id));
  // Keeps its identity as long as `onSelect` does. A new function on each render would differ as a
  // prop and make the memo of `ItemRow` useless.
  const toggle = useCallback(
    (id: string) =>
      onSelect((before) => {
        // The set is copied because React skips an update that returns the same object, and the
        // old set is read-only for its users.
        const changed = new Set(before);
        // `delete` tells whether the id was there: true means it was ticked and is now gone, false
        // means it still has to be added.
        if (!changed.delete(id)) changed.add(id);
        return changed;
      }),
    [onSelect],
  );
  const columns = SORTED.map(({ key, text }): TableColumn => {
    // Without a sorting no column matches, so no heading shows a direction.
    const isSorted = sorting?.sort === key;
    const direction = sorting?.descending ? "descending" : "ascending";
    return {
      text,
      numeric: key === "size",
      direction: isSorted ? direction : undefined,
      // A second click on the same heading turns the order round; another heading starts
      // ascending. Sorted by name ascending, a click on Name asks for name descending, while a
      // click on Size asks for size ascending.
      onSort: () => onSort({ sort: key, descending: isSorted && !sorting.descending }),
    };
  });
  return (
    <ListTable
      columns={[...columns, { text: "State" }, { text: "Actions", isUnseen: true }]}
      ticking={{ isOn: isAll, onToggle: () => onSelect(new Set(isAll ? [] : rows.map(({ item }) => item.id))) }}
    >
      {rows.map((row) => (
        <ItemRow
          key={row.item.id}
          row={row}
          isSelected={selected.has(row.item.id)}
          onToggle={toggle}
          project={project}
          email={email}
          accounts={accounts}
          envelope={sent.find(({ fileId }) => fileId === row.item.id)}
        />
      ))}
    </ListTable>
  );
}

/** Files that were sent to be signed. */
function useEnvelopes(hasSigner: boolean): readonly SentEnvelope[] {
  const [sent, setSent] = useState<readonly SentEnvelope[]>([]);
  const version = useHubStore((hub) => hub.version);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version tells that the list may have changed
  useEffect(() => {
    // A failed read only warns in the console and leaves the list as it was, since the table is
    // usable without signature states.
    if (hasSigner) envelopes().then(setSent, (error) => console.warn("The signature requests can't be read:", error));
    else setSent([]);
  }, [hasSigner, version]);
  return sent;
}

interface ItemRowProps extends ItemSurroundings {
  readonly row: LibraryRow;
  readonly isSelected: boolean;
  readonly onToggle: (id: string) => void;
}

/** Drawn again only when something of its own changes: a folder may hold a thousand files. */
const ItemRow = memo(function ItemRow({ row, isSelected, onToggle, ...around }: ItemRowProps) {
  const { item } = row;
  const { id, name, kind } = item;
  const { rows, pick } = itemMenu(row, around);
  const state = stateText(item, around);
  return (
    <ListRow
      name={name}
      icon={kind === "folder" ? "open" : "file"}
      ticking={{ isOn: isSelected, onToggle: () => onToggle(id) }}
      onOpen={() => openItem(item)}
    >
      <td>{whenText(item.modified)}</td>
      <td className="number">{kind === "file" && sizeText(item.size)}</td>
      <td title={state}>{state}</td>
      <td>
        <MenuButton icon="more" label={`Actions for ${name}`} small rows={rows} onPick={pick} />
      </td>
    </ListRow>
  );
});

function stateText(item: LibraryItem, { project, email, envelope }: ItemSurroundings): string {
  // Null outside a project, so there only the markups and the signature can give a state.
  const held = project && checkoutOf(project, item.id);
  const signature = envelope ? `Signature: ${envelopeStatusText(envelope.status)}` : "";
  // Others are named by what stands before the first @ of their email; the `s` flag lets the cut
  // run over line breaks, too.
  const heldBy = held?.by === normaliseEmail(email) ? "you" : held?.by.replace(/@.*/s, "");
  const state = held ? `Checked out by ${heldBy}` : item.hasMarkups ? "Marked up" : "";
  // Empty parts are dropped before joining, so no stray comma appears: a marked-up file that was
  // sent gives "Marked up, Signature: …", and one with neither gives an empty cell.
  return [state, signature].filter(Boolean).join(", ");
}
