/*
 * Draws the two lists of the Batch Link review: candidates for new links, and earlier links that
 * need a change. Both take their rows from useShownRows, which mounts them in small steps, and
 * both name sheets through a map from page to sheet. The lists do not own the selection: edits go
 * up through onChange and come back as props. What a row keeps for itself is the unfinished text
 * in its target field.
 */
import type { BatchScan, LinkCandidate } from "@app/commands/drawing-set/batch-links/scanBatchLinks";
import { findTypedSheet, type NumberedSheet, sheetDisplayText } from "@app/model/sheets/title-blocks/sheetReferences";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { Empty } from "@app/widgets/notices";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { memo, useCallback, useEffect, useId, useMemo, useState } from "react";

/**
 * Both the first limit and the number of rows that each press of the button adds.
 */
const SHOWN_ROWS = 200;
/** Rows that are added in one frame: the dialog shows at once, however long its list is. */
const ROWS_PER_FRAME = 25;

/** How many rows of a list are there: they come a few at a time. */
function useShownRows(count: number) {
  const [limit, setLimit] = useState(SHOWN_ROWS);
  const [shown, setShown] = useState(ROWS_PER_FRAME);
  const wanted = Math.min(count, limit);
  useEffect(() => {
    if (shown >= wanted) return;
    // Each frame is asked for only after the render of the one before, so the browser can paint
    // between the steps. The cleanup cancels a frame that is still pending when the numbers change
    // or the list goes away.
    const frame = requestAnimationFrame(() => setShown(shown + ROWS_PER_FRAME));
    return () => cancelAnimationFrame(frame);
  }, [shown, wanted]);
  const left = Math.min(count - wanted, SHOWN_ROWS);
  const more = left > 0 && (
    <li className="more">
      <Button kind="link" onClick={() => setLimit(limit + SHOWN_ROWS)}>
        Show {left} more
      </Button>
    </li>
  );
  // The steps can overshoot: for 30 rows shown goes from 25 to 50, so it is capped here.
  return { shown: Math.min(shown, wanted), more };
}

interface FoundLinksProps {
  readonly scan: BatchScan;
  readonly found: readonly LinkCandidate[];
  /**
   * Takes a function of the current list instead of a new list, so edits that follow closely build
   * on each other.
   */
  readonly onChange: (change: (found: readonly LinkCandidate[]) => readonly LinkCandidate[]) => void;
}

export function FoundLinks({ scan, found, onChange }: FoundLinksProps) {
  const { shown, more } = useShownRows(found.length);
  const listId = useId();
  const titles = useMemo(() => new Map(scan.index.sheets.map((sheet) => [sheet.page, sheet])), [scan]);
  // A null patch drops the row. This callback stays the same while onChange does, and untouched
  // candidates keep their object; both are needed for the memo on FoundLink to skip the other rows
  // when one changes.
  const change = useCallback(
    (id: string, patch: Partial<LinkCandidate> | null) =>
      onChange((before) =>
        patch
          ? before.map((candidate) => (candidate.id === id ? { ...candidate, ...patch } : candidate))
          : before.filter((candidate) => candidate.id !== id),
      ),
    [onChange],
  );
  // This return has to stay below the hooks, which must run in the same order on each render, even
  // when the last row has been dropped.
  if (found.length === 0) return <Empty text="No sheet numbers to link." />;
  return (
    <>
      <datalist id={listId}>
        {scan.index.sheets.map((sheet) => (
          <option key={sheet.page} value={sheet.number}>
            {sheetDisplayText(sheet)}
          </option>
        ))}
      </datalist>
      <ul className="links" aria-label="Links found">
        {found.slice(0, shown).map((candidate) => (
          <FoundLink
            key={candidate.id}
            candidate={candidate}
            scan={scan}
            titles={titles}
            listId={listId}
            onChange={change}
          />
        ))}
        {more}
      </ul>
    </>
  );
}

interface FoundLinkProps {
  readonly candidate: LinkCandidate;
  readonly scan: BatchScan;
  readonly titles: ReadonlyMap<PageIndex, NumberedSheet>;
  readonly listId: string;
  readonly onChange: (id: string, patch: Partial<LinkCandidate> | null) => void;
}

const FoundLink = memo(function FoundLink({ candidate, scan, titles, listId, onChange }: FoundLinkProps) {
  const { id, text, page, target, on, at, via, choices } = candidate;
  const place = `${text} on page ${scan.names[page]}`;
  // An ambiguous title that is still off: its target field is shown empty, so that the preset
  // target does not look like a decision.
  const isOpenQuestion = choices !== undefined && !on;
  // The text being typed; null means that the field shows the name of the target. Leaving the
  // field drops the draft unless it names no sheet, in which case it stays to be corrected.
  const [draft, setDraft] = useState<string | null>(null);
  const choiceId = useId();
  const isSheet = draft !== null && findTarget(draft, candidate, scan, titles) !== null;
  // A row that is switched on again leads to its sheet of before, and shows that.
  const typed = isSheet || !on ? draft : null;
  const isUnknown = typed !== null && typed.trim() !== "" && !isSheet;
  // A detail position belongs to one sheet, so it survives only if the text resolves to the
  // present target. Garbling the name and retyping it keeps the position, since an unknown name
  // just switches the row off. Going to another sheet clears it, and coming back does not restore
  // it.
  const type = (value: string) => {
    setDraft(value);
    const found = findTarget(value, candidate, scan, titles);
    // Until it names a sheet, the row would make a link to the one of before.
    onChange(id, found === null ? { on: false } : { target: found, at: found === target ? at : null, on: true });
  };
  const [mark, help] = markOf({ at, via });
  return (
    <li>
      <input
        type="checkbox"
        aria-label={`Link ${place}`}
        checked={on}
        onChange={(event) => onChange(id, { on: event.target.checked })}
      />
      <span>Page {scan.names[page]}</span>
      <b className="cut" title={text}>
        {text}
      </b>
      <span className="quiet" title={help}>
        {mark}
      </span>
      <span>to</span>
      <input
        className="input small"
        aria-label={`Target sheet for ${place}`}
        aria-invalid={isUnknown || undefined}
        list={choices ? choiceId : listId}
        placeholder="Choose a sheet"
        autoComplete="off"
        spellCheck={false}
        value={typed ?? (isOpenQuestion ? "" : sheetName(target, scan, titles))}
        onChange={(event) => type(event.target.value)}
        onBlur={() => isUnknown || setDraft(null)}
      />
      {choices && (
        <datalist id={choiceId}>
          {choices.map((choice) => (
            <option key={choice} value={sheetName(choice, scan, titles)}>
              {sheetDisplayText(titles.get(choice))}
            </option>
          ))}
        </datalist>
      )}
      <span className="cut">
        {isUnknown ? "Not a sheet of this set" : isOpenQuestion ? "" : (titles.get(target)?.title ?? "")}
      </span>
      <BarButton small icon="close" label={`Drop ${place}`} help="Drop this row" onClick={() => onChange(id, null)} />
    </li>
  );
});

/**
 * The detail comes first: a row found by its title that also has a position is marked "detail",
 * not "title".
 */
function markOf({ at, via }: Pick<LinkCandidate, "at" | "via">): readonly [mark: string, help: string] {
  if (at) return ["detail", "Goes to the detail on that sheet"];
  return via === "title" ? ["title", "Found by its title or label; goes to the sheet"] : ["sheet", "Goes to the sheet"];
}

/** Sheets that only have a title are called by their page. */
function sheetName(page: PageIndex, scan: BatchScan, titles: ReadonlyMap<PageIndex, NumberedSheet>): string {
  return titles.get(page)?.number ?? `page ${scan.names[page]}`;
}

/**
 * The choices of an ambiguous title are tried first, by the same names that the field offers,
 * ignoring case and outer spaces. Only then is the whole index searched, so a sheet beyond the
 * choices can be named too. The fallback must test for undefined and not for falsy values, as page
 * index 0 is a valid answer. Null means that the text names no sheet.
 */
function findTarget(
  text: string,
  { choices }: LinkCandidate,
  scan: BatchScan,
  titles: ReadonlyMap<PageIndex, NumberedSheet>,
): PageIndex | null {
  const typed = text.trim().toLowerCase();
  const choice = choices?.find((page) => sheetName(page, scan, titles).toLowerCase() === typed);
  return choice ?? findTypedSheet(text, scan.index)?.page ?? null;
}

interface OldLinksProps {
  readonly scan: BatchScan;
  /** Those that the person wants to leave as they are. */
  readonly kept: ReadonlySet<string>;
  /**
   * Gets the complete new set, not the one id that was toggled.
   */
  readonly onChange: (kept: ReadonlySet<string>) => void;
}

export function OldLinks({ scan, kept, onChange }: OldLinksProps) {
  const { shown, more } = useShownRows(scan.changes.length);
  const titles = useMemo(() => new Map(scan.index.sheets.map((sheet) => [sheet.page, sheet])), [scan]);
  if (scan.changes.length === 0) return <Empty text="Every link still goes to the sheet its text names." />;
  // An earlier link whose present target is unknown is worded as going elsewhere.
  const nameOf = (page: PageIndex | null) => (page === null ? "elsewhere" : sheetName(page, scan, titles));
  // Three outcomes are worded below: without a target the link is removed, with a target out of
  // reach it is removed as well, and otherwise it is repointed.
  return (
    <ul className="links old" aria-label="Links to rebuild">
      {scan.changes.slice(0, shown).map(({ link, target, isOutOfReach }) => {
        const { id, mark, page } = link;
        // The set is copied because kept is state and must not be changed in place. delete tells
        // whether the id was there, which makes this a toggle: with a kept, row a yields an empty
        // set and row b yields a and b. The box is ticked when the id is not in the set.
        const toggled = new Set(kept);
        if (!toggled.delete(id)) toggled.add(id);
        return (
          <li key={id}>
            <input
              type="checkbox"
              aria-label={`Update ${mark.text} on page ${scan.names[page]}`}
              checked={!kept.has(id)}
              onChange={() => onChange(toggled)}
            />
            <span>Page {scan.names[page]}</span>
            <b className="cut">{mark.text}</b>
            <span>
              {target === null && `${nameOf(link.target)}: no sheet now, remove`}
              {target !== null &&
                (isOutOfReach
                  ? `${nameOf(link.target)}: no link can lead to ${nameOf(target)}, remove`
                  : `${nameOf(link.target)} to ${nameOf(target)}`)}
            </span>
          </li>
        );
      })}
      {more}
    </ul>
  );
}
