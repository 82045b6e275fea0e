/*
 * Draws the filter button of the comments panel and the popup with its fields. The filter itself
 * lives in the comment panel store: fields read it from there and write back small patches, so
 * only the open state of the popup is local. What can be picked, and the number beside it, is
 * worked out from the rows handed in together with the "Include replies" choice. Picking a value
 * therefore changes which pills are pressed, but not which are offered.
 */
import {
  type CommentFilter,
  commentFilterCount,
  resetCommentFilter,
  setCommentFilter,
  useCommentPanelStore,
} from "@app/markuplist/comments/commentPanelStore";
import { listRowOf, typeLabel } from "@app/markuplist/comments/comments";
import type { MarkupRow } from "@app/model/markupRow";
import { filterStatus } from "@app/model/review-statuses/filterStatuses";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { Swatch } from "@app/widgets/colour-picker/Swatch";
import { CheckRow } from "@app/widgets/field/choices";
import { Popup } from "@app/widgets/popup/Popup";
import { Pill } from "@app/widgets/status";
import { markupFilterFacets } from "@quorvel/annotations/markup-list/filtering";
import { type ReactNode, useMemo, useRef, useState } from "react";

/** Opens the filter of the comments, and tells how much of it is on. */
export function CommentFilterButton({ rows }: { readonly rows: readonly MarkupRow[] }) {
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  // Drives both the badge and the label. The badge is hidden from screen readers because the label
  // already says the number, as in "Filter, 2 on".
  const count = useCommentPanelStore(({ filter }) => commentFilterCount(filter));
  return (
    <>
      <span className="with-count">
        <BarButton
          ref={button}
          icon="filter"
          label={count > 0 ? `Filter, ${count} on` : "Filter"}
          opens={isOpen}
          disabled={rows.length === 0}
          onClick={() => setIsOpen(!isOpen)}
        />
        {count > 0 && (
          <span className="badge" aria-hidden="true">
            {count}
          </span>
        )}
      </span>
      {isOpen && (
        <Popup anchor={button} label="Filter" onClose={() => setIsOpen(false)} className="comment-filter">
          <FilterFields rows={rows} />
        </Popup>
      )}
    </>
  );
}

/**
 * The keys of the filter that hold a list of picked strings. The on/off settings are no part of
 * it, since toggled adds to and removes from a list.
 */
type FilterList = "authors" | "types" | "colours" | "statuses";

/**
 * Fields write to the store at once; there is no step to apply them. "Clear" counts the filter
 * with hideReactions taken as false, so hiding reactions alone does not enable it.
 */
function FilterFields({ rows }: { readonly rows: readonly MarkupRow[] }) {
  const filter = useCommentPanelStore((state) => state.filter);
  const { includeReplies, withReactions, hideReactions, hideOnSheet, measuredOnly } = filter;
  // Counting walks through the rows, so it is done again only when they or includeReplies change,
  // and not when a pill is pressed.
  const facets = useMemo(
    () => markupFilterFacets(rows.map(listRowOf), includeReplies, { typeLabel }),
    [rows, includeReplies],
  );
  // Rows with at least one reaction, not the reactions themselves: rows with 3, 0 and 1 give 2.
  // The reaction controls also stay while withReactions is on, even at 0, or it could not be
  // switched off here. "Measurements only" follows the same rule.
  const reacted = rows.filter(({ reactions }) => reactions?.length).length;
  const toggle = (list: FilterList, value: string) => setCommentFilter(toggled(filter, list, value));
  return (
    <>
      <Part title="Status">
        {facets.statuses.map(({ value, count }) => {
          // A status that filterStatus does not know still gets a pill, with its raw value as the
          // name and no tone.
          const { name = value, tone = "none" } = filterStatus(value) ?? {};
          return (
            <Pill
              key={value}
              text={`${name} ${count}`}
              tone={tone}
              pressed={filter.statuses.includes(value)}
              onClick={() => toggle("statuses", value)}
            />
          );
        })}
      </Part>
      <Part title="Type">
        {facets.types.map(({ value, count }) => (
          <Pill
            key={value}
            text={`${typeLabel(value)} ${count}`}
            pressed={filter.types.includes(value)}
            onClick={() => toggle("types", value)}
          />
        ))}
        {(reacted > 0 || withReactions) && (
          <Pill
            text={`Reactions ${reacted}`}
            pressed={withReactions}
            onClick={() => setCommentFilter({ withReactions: !withReactions })}
          />
        )}
      </Part>
      {(reacted > 0 || withReactions) && (
        <CheckRow
          label="Show reactions"
          value={!hideReactions}
          onChange={(shows) => setCommentFilter({ hideReactions: !shows })}
        />
      )}
      <Part title="Author">
        {facets.authors.map(({ value, count }) => (
          <Pill
            key={value}
            text={`${value || "Unknown"} ${count}`}
            pressed={filter.authors.includes(value)}
            onClick={() => toggle("authors", value)}
          />
        ))}
      </Part>
      <CheckRow
        label="Include replies"
        value={includeReplies}
        onChange={(include) => setCommentFilter({ includeReplies: include })}
      />
      <Part title="Colour">
        {facets.colours.map(({ value, count }) => (
          <Swatch
            key={value}
            colour={value || null}
            label={`Colour ${value || "none"}, ${count}`}
            help={value || "None"}
            pressed={filter.colours.includes(value)}
            onPick={() => toggle("colours", value)}
          />
        ))}
      </Part>
      <hr />
      <CheckRow
        label="Measurements only"
        value={measuredOnly}
        disabled={facets.measured === 0 && !measuredOnly}
        onChange={(only) => setCommentFilter({ measuredOnly: only })}
      />
      <CheckRow
        label="Hide the rest on the sheet"
        value={hideOnSheet}
        onChange={(hide) => setCommentFilter({ hideOnSheet: hide })}
      />
      <div className="foot">
        <Button disabled={commentFilterCount({ ...filter, hideReactions: false }) === 0} onClick={resetCommentFilter}>
          Clear
        </Button>
      </div>
    </>
  );
}

/**
 * Gives a patch with just the one list, for setCommentFilter. The list is copied and never changed
 * in place, as it belongs to the store's state.
 */
function toggled(filter: CommentFilter, list: FilterList, value: string): Partial<CommentFilter> {
  const values = filter[list];
  // With ["a", "b"] picked, "a" leaves ["b"], and "c" gives ["a", "b", "c"].
  return { [list]: values.includes(value) ? values.filter((other) => other !== value) : [...values, value] };
}

/**
 * A fieldset with a legend, so that assistive technology reads the title as the name of the group
 * of pills.
 */
function Part({ title, children }: { readonly title: string; readonly children: ReactNode }) {
  return (
    <fieldset>
      <legend>{title}</legend>
      <div className="chips">{children}</div>
    </fieldset>
  );
}
