/*
 * Loads the tagged blocks of the document and lets the user reorder them, change their types and
 * write alt texts. The dialog owns the rows; the editor below it gets them as props and hands back
 * a whole new list for every edit. Nothing reaches the document until Save turns the list into
 * changes. A document without tags gets a button for auto tagging in place of Save.
 */
import { openTagDialog, tagDialog } from "@app/commands/document-tools/commands/toolDialogs";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { useRowWindow } from "@app/ui/panels/markup-list/table/useRowWindow";
import { windowRows } from "@app/ui/panels/markup-list/table/windowRows";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Choice } from "@app/widgets/field/choices";
import { Empty, Notice } from "@app/widgets/notices";
import type { Size } from "@quorvel/core/geometry/geometry";
import type { ShownBlock } from "@quorvel/text/tagging/background/taggingJobs";
import type { TagChange } from "@quorvel/text/tagging/structureTree";
import { useRef, useState } from "react";
import { autoTagDocument, loadReadingOrder, saveReadingOrder } from "./taggingCommands";
import { useLoaded } from "./useLoaded";

/**
 * One line of the editor. Type and alt start as copies of the block's own and take the edits,
 * while the block stays as it was loaded.
 */
interface ReadingOrderRow {
  /** The block's place as it was read. */
  readonly index: number;
  /**
   * What the user picked, which may differ from the type in the block.
   */
  readonly type: TagChange["type"];
  readonly alt: string;
  readonly block: ShownBlock;
}

const TAG_TYPE_CHOICES: readonly { readonly value: TagChange["type"]; readonly label: string }[] = [
  { value: "P", label: "Paragraph" },
  { value: "H1", label: "Heading 1" },
  { value: "H2", label: "Heading 2" },
  { value: "H3", label: "Heading 3" },
  { value: "L", label: "List" },
  { value: "Table", label: "Table" },
  { value: "Figure", label: "Figure" },
  { value: "Artifact", label: "Artifact" },
];
const MAX_ALT = 2000;

const close = () => openTagDialog(null);

/** In which order the drawing is read out, and what each part of it is. */
export function ReadingOrderDialog() {
  const { value: order, problem, isLoading } = useLoaded(loadReadingOrder);
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  // Null until the first edit; till then the rows are derived from what was loaded. It also tells
  // the shell whether there are edits to hold on to.
  const [changed, setRows] = useState<readonly ReadingOrderRow[] | null>(null);
  const rows =
    changed ?? order?.blocks.map((block, index) => ({ index, type: block.type, alt: block.alt, block })) ?? [];
  // Null is the answer for a file without tags. A failed or unfinished load must not pass for it,
  // or the dialog would offer to tag.
  const isUntagged = !isLoading && !problem && order === null;
  // Shared by saving and auto tagging. The closer is fetched before the wait, and work that yields
  // false leaves the dialog open with its edits.
  const finish = async (work: Promise<boolean>) => {
    const closeThis = tagDialog.closerOfThis();
    if (await work) closeThis();
  };
  const save = () => {
    // The order of the array is the new reading order, and index says which block is meant: moving
    // the last of three blocks up once sends 0, 2, 1. Alt goes along for figures only, though a
    // row keeps its alt while it has another type, so switching back to Figure brings it back.
    const changes = rows.map(({ index, type, alt }) => ({ index, type, ...(type === "Figure" && { alt }) }));
    return finish(saveReadingOrder(changes));
  };
  return (
    <DialogShell
      wide
      title="Reading order"
      onClose={close}
      isReading={isLoading}
      holdsBackdrop={changed !== null}
      footer={
        <>
          <span className="fill" />
          <Button onClick={close}>Cancel</Button>
          <span className="reading-order-action">
            {isUntagged ? (
              <Button kind="primary" busy={isBusy} onClick={() => void finish(autoTagDocument())}>
                Auto tag
              </Button>
            ) : (
              <Button kind="primary" busy={isBusy} disabled={!order} onClick={() => void save()}>
                Save
              </Button>
            )}
          </span>
        </>
      }
    >
      <div className="reading-order-room">
        {problem && <Notice tone="warn" text={problem} />}
        {isLoading && <Empty text="Reading..." />}
        {isUntagged && <Empty text="This file has no tags yet." />}
        {order && <OrderEditor rows={rows} sizes={order.sizes} onChange={setRows} />}
      </div>
    </DialogShell>
  );
}

interface OrderEditorProps {
  readonly rows: readonly ReadingOrderRow[];
  readonly sizes: readonly Size[];
  readonly onChange: (rows: readonly ReadingOrderRow[]) => void;
}

function OrderEditor({ rows, sizes, onChange }: OrderEditorProps) {
  const box = useRef<HTMLDivElement>(null);
  // Holds the block's index, not its position, so the selection stays with a block as it moves.
  // The first row is chosen on mount, which is why the dialog mounts this only once the order is
  // loaded.
  const [chosenIndex, setChosenIndex] = useState(rows[0]?.index);
  const selected = rows.findIndex(({ index }) => index === chosenIndex);
  const view = useRowWindow(box, rows.length, selected);
  // Swaps two rows in a copy. Both places must exist; the disabled buttons on the first and last
  // rows see to that.
  const move = (from: number, to: number) => {
    const moved = [...rows];
    [moved[from], moved[to]] = [rows[to]!, rows[from]!];
    onChange(moved);
  };
  const chosen = rows[selected];
  // With no rows the search gives -1 and nothing is chosen. This return has to stay below the
  // hooks, which must run on every render.
  if (!chosen) return <Empty text="The tags of this file hold no content." />;
  // Keyed by the block's index, so a row keeps its inputs and focus when it changes place. An edit
  // replaces only the row at its place, in a new array.
  const drawRow = (row: ReadingOrderRow, place: number) => (
    <OrderRow
      key={row.index}
      row={row}
      place={place}
      isLast={place === rows.length - 1}
      isSelected={place === selected}
      onSelect={() => setChosenIndex(row.index)}
      onChange={(change) => onChange(rows.with(place, { ...row, ...change }))}
      onMove={(by) => move(place, place + by)}
    />
  );
  return (
    <div className="reading-order">
      <div ref={box} className="rows">
        <table className="table" aria-label="Reading order" aria-rowcount={rows.length}>
          <tbody>{windowRows(view, rows, 5, drawRow)}</tbody>
        </table>
      </div>
      <PageMap rows={rows} selected={selected} page={chosen.block.page} size={sizes[chosen.block.page]} />
    </div>
  );
}

/**
 * Place is the current position from 0, while the row carries the index it was read with. A change
 * names only the properties that differ.
 */
interface OrderRowProps {
  readonly row: ReadingOrderRow;
  readonly place: number;
  readonly isLast: boolean;
  readonly isSelected: boolean;
  readonly onSelect: () => void;
  readonly onChange: (change: Partial<ReadingOrderRow>) => void;
  readonly onMove: (by: 1 | -1) => void;
}

/**
 * Focus selects as well as a click, so tabbing into a row's controls also turns the map to its
 * page. Only figures get a field for alt text; other rows show their text, or a dash if they have
 * none.
 */
function OrderRow({ row, place, isLast, isSelected, onSelect, onChange, onMove }: OrderRowProps) {
  const { type, alt, block } = row;
  return (
    <tr data-at={place} aria-rowindex={place + 1} aria-selected={isSelected} onClick={onSelect} onFocus={onSelect}>
      <td className="number">{place + 1}</td>
      <td>
        <Choice
          label="Type"
          small
          value={type}
          choices={TAG_TYPE_CHOICES}
          onChange={(value) => onChange({ type: value })}
        />
      </td>
      <td className="text" title={block.text || undefined}>
        {type === "Figure" ? (
          <input
            className="input small"
            aria-label="Alt text"
            placeholder="Alt text"
            maxLength={MAX_ALT}
            value={alt}
            onChange={({ target }) => onChange({ alt: target.value })}
          />
        ) : (
          block.text || "-"
        )}
      </td>
      <td className="number">p{block.page + 1}</td>
      <td className="moves">
        <BarButton small icon="up" label="Move up" disabled={place === 0} onClick={() => onMove(-1)} />
        <BarButton small icon="down" label="Move down" disabled={isLast} onClick={() => onMove(1)} />
      </td>
    </tr>
  );
}

/** Smaller boxes couldn't be seen. */
const LEAST_SIDE = 4;

/**
 * Selected is a position in rows, which hold the blocks of all pages, not only those of this one.
 */
interface PageMapProps {
  readonly rows: readonly ReadingOrderRow[];
  readonly selected: number;
  readonly page: number;
  readonly size: Size | undefined;
}

/** Where the blocks of a page lie, with their numbers. */
function PageMap({ rows, selected, page, size }: PageMapProps) {
  // The list of sizes may have no entry for the page, and without one there is no view box to draw
  // in.
  if (!size) return null;
  const { width, height } = size;
  return (
    <svg viewBox={`0 0 ${width} ${height}`} role="img" aria-label={`Order on page ${page + 1}`}>
      <rect className="page" width={width} height={height} />
      {rows.map(({ index, type, block }, place) => {
        // Blocks left out here still count in the numbering, so the map agrees with the table: if
        // the second of three rows is an artifact, the map shows 1 and 3.
        const { box } = block;
        if (block.page !== page || !box || type === "Artifact") return null;
        return (
          <g key={index} className={place === selected ? "chosen" : undefined}>
            <rect
              x={box.x1}
              y={box.y1}
              width={Math.max(LEAST_SIDE, box.x2 - box.x1)}
              height={Math.max(LEAST_SIDE, box.y2 - box.y1)}
            />
            <text x={box.x1} y={box.y1} fontSize={height / 20} dominantBaseline="hanging">
              {place + 1}
            </text>
          </g>
        );
      })}
    </svg>
  );
}
