/*
 * Lists the sheet pairs as matched, removed and added, and lets the person assign another revised
 * sheet to each original one. The pairs belong to the parent: a choice goes out through onAssign
 * and comes back as new props, by which a row may move to another list. Each list shows its rows
 * in portions, and each row may hold back its choices, so that large sets don't fill the page with
 * options. What a list has just shown is announced through one status text.
 */
import { issuedSheetText, type SheetPair } from "@app/model/sheets/sheetPairs";
import { regionLabel } from "@app/model/sheets/title-blocks/regions";
import { Button } from "@app/widgets/button/Button";
import { CheckRow, Choice } from "@app/widgets/field/choices";
import { type PageIndex, pageNumberOf } from "@quorvel/core/pageCounting";
import { useLayoutEffect, useRef, useState } from "react";
import type { SheetFacts } from "../comparison/sheetFacts";

const ROWS = 100;
/** More choices than this are only listed in the row that is used. */
const MAX_CHOICES = 150;
/**
 * Choices are numbers and page indexes start at 0, so -1 is free to stand for none; it becomes
 * null before it reaches onAssign.
 */
const NO_MATCH = -1;

interface SheetTableProps {
  readonly pairs: readonly SheetPair[];
  readonly oldSheets: readonly SheetFacts[];
  readonly newSheets: readonly SheetFacts[];
  /** Null leaves the original sheet without a match. */
  readonly onAssign: (old: PageIndex, match: PageIndex | null) => void;
  readonly showsUnmatched: boolean;
  readonly onShowUnmatched: (shows: boolean) => void;
}

type ListName = "matched" | "removed" | "added";

/** Which sheet is compared with which. */
export function SheetTable(props: SheetTableProps) {
  const { pairs, newSheets, showsUnmatched, onShowUnmatched } = props;
  const [status, setStatus] = useState("");
  // The filter makes a new array, so sorting it leaves the parent's pairs in their order.
  const byOld = pairs.filter(({ old }) => old !== null).sort((a, b) => a.old! - b.old!);
  // A pair without a new page is removed, one without an old page is added. Added pairs keep the
  // order they come in.
  const lists: { readonly [list in ListName]: readonly SheetPair[] } = {
    matched: byOld.filter((pair) => pair.new !== null),
    removed: byOld.filter((pair) => pair.new === null),
    added: pairs.filter(({ old }) => old === null),
  };
  // An added sheet has no original to assign a match to, so its row is only a name.
  const rowOf = (pair: SheetPair) =>
    pair.old === null ? (
      <span className="cut">{nameOf(newSheets, pair.new!)}</span>
    ) : (
      <MatchRow {...props} pair={pair} old={pair.old} />
    );
  return (
    <fieldset className="sheet-table">
      <legend>Sheets</legend>
      <p className="unseen" role="status">
        {status}
      </p>
      <SheetList name="matched" pairs={lists.matched} rowOf={rowOf} onShown={setStatus} />
      {lists.removed.length > 0 && <SheetList name="removed" pairs={lists.removed} rowOf={rowOf} onShown={setStatus} />}
      {lists.added.length > 0 && <SheetList name="added" pairs={lists.added} rowOf={rowOf} onShown={setStatus} />}
      {lists.removed.length + lists.added.length > 0 && (
        <CheckRow label="Show added and removed sheets" value={showsUnmatched} onChange={onShowUnmatched} />
      )}
    </fieldset>
  );
}

function nameOf(sheets: readonly SheetFacts[], page: PageIndex): string {
  // A page without facts still gets a name from its number.
  const sheet = sheets[page];
  return sheet ? issuedSheetText(sheet, page) : `Page ${pageNumberOf(page)}`;
}

const TITLES = { matched: "Matched", removed: "Removed", added: "Added" } as const;

interface SheetListProps {
  readonly name: ListName;
  readonly pairs: readonly SheetPair[];
  readonly rowOf: (pair: SheetPair) => React.ReactNode;
  readonly onShown: (status: string) => void;
}

function SheetList({ name, pairs, rowOf, onShown }: SheetListProps) {
  const [count, setCount] = useState(ROWS);
  const list = useRef<HTMLUListElement>(null);
  // Index of the row to focus after the next render; null while nobody has asked for more, so the
  // list doesn't take the focus when it first appears.
  const focused = useRef<number | null>(null);
  // Of 250 pairs, 100 are shown at first, then 200 and 250, so the button offers 100 and then 50.
  // For a shorter list this is negative and there is no button.
  const more = Math.min(ROWS, pairs.length - count);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the new rows are there once the count has changed
  useLayoutEffect(() => {
    if (focused.current === null) return;
    const row = list.current?.children[focused.current];
    // Rows with a choice give the focus to it; others take it themselves, which their tabIndex of
    // -1 allows.
    (row?.querySelector<HTMLElement>("select") ?? (row as HTMLElement | undefined))?.focus();
    focused.current = null;
  }, [count]);
  const showMore = () => {
    // The old count is the index of the first new row, so it must be noted before the count grows.
    focused.current = count;
    setCount(count + more);
    onShown(`Showing ${count + more} of ${pairs.length} ${name}`);
  };
  // A row's key leaves out its match when there is an original, so assigning another sheet within
  // the matched list keeps the row and its focus.
  return (
    <>
      <h3 className="group-head">
        {TITLES[name]} {pairs.length}
      </h3>
      <ul ref={list} aria-label={`${TITLES[name]} sheets`}>
        {pairs.slice(0, count).map((pair) => (
          <li key={`${pair.old}-${pair.old === null ? pair.new : ""}`} tabIndex={-1}>
            {rowOf(pair)}
          </li>
        ))}
      </ul>
      {more > 0 && (
        <Button kind="link" label={`Show ${more} more ${name} sheets`} onClick={showMore}>
          Show {more} more
        </Button>
      )}
    </>
  );
}

interface MatchRowProps extends SheetTableProps {
  readonly pair: SheetPair;
  readonly old: PageIndex;
}

function MatchRow({ pair, old, oldSheets, newSheets, onAssign }: MatchRowProps) {
  // Above the limit a row starts with its current match alone and gets the full list once it is
  // used. With 300 revised sheets, 100 rows would otherwise hold 30,000 options. It stays filled
  // afterwards.
  const [isUsed, setIsUsed] = useState(newSheets.length <= MAX_CHOICES);
  const name = nameOf(oldSheets, old);
  const match = pair.new;
  // The current match must be among the choices even in the short form, or the field couldn't show
  // it.
  const pages = isUsed ? newSheets.map((_, page) => page) : match === null ? [] : [match];
  const choices = [
    { value: NO_MATCH, label: "No match" },
    ...pages.map((page) => ({ value: page, label: nameOf(newSheets, page) })),
  ];
  // The capturing handlers run before the field's own, so both keyboard and pointer use fill in
  // the choices. A confidence of 0.874 is shown as 87%.
  return (
    <>
      <span className="cut" title={name}>
        {name}
      </span>
      <span
        title={match === null ? "No match" : nameOf(newSheets, match)}
        onFocusCapture={() => setIsUsed(true)}
        onPointerDownCapture={() => setIsUsed(true)}
      >
        <Choice
          small
          label={`Match for ${name}`}
          value={match ?? NO_MATCH}
          choices={choices}
          onChange={(page) => onAssign(old, page === NO_MATCH ? null : page)}
        />
      </span>
      <span
        className="number quiet"
        title={match === null ? undefined : matchedBy(pair, oldSheets[old], newSheets[match])}
      >
        {match !== null && `${Math.round(100 * pair.confidence)}%`}
      </span>
    </>
  );
}

/**
 * Explains a match in its tooltip. A pair without a stated method is put down to the person's
 * hand.
 */
function matchedBy({ by }: SheetPair, old?: SheetFacts, revised?: SheetFacts): string {
  const [before, after] = [old?.region ?? null, revised?.region ?? null];
  const matched = `Matched by ${by ?? "hand"}`;
  // The same region on both sides is named once, and not at all if neither side has one.
  if (before === after) return before ? `${matched}. Read from the ${regionLabel(before)}` : matched;
  // Here the regions differ, so one side at most has none, and it is named as "none".
  const [from, to] = [before, after].map((region) => regionLabel(region) || "none");
  return `${matched}. Read from the ${from} (original) and the ${to} (revised)`;
}
