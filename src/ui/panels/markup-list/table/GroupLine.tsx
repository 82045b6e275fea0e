/*
 * Draws the table row that heads a group: a button with the group's name, its count and, if there
 * are any, its totals. Clicking hands the group's path to the caller, which owns the collapsed
 * state. It is memoised, so it is drawn again only when a prop changes.
 */
import type { TableGroup } from "@app/markuplist/table-model/tableGroups";
import { groupTotalText } from "@app/markuplist/table-model/totalTexts";
import { Icon } from "@app/widgets/Icon";
import { memo } from "react";

interface GroupLineProps {
  readonly group: TableGroup;
  /**
   * Counted from 0, while `aria-rowindex` needs it from 1.
   */
  readonly at: number;
  /** How many columns the table has. */
  readonly span: number;
  readonly isCollapsed: boolean;
  readonly onToggle: (path: string) => void;
}

const INDENT = 16;

/** The head of a group of markups. */
export const GroupLine = memo(function GroupLine({ group, at, span, isCollapsed, onToggle }: GroupLineProps) {
  const { path, label, count, totals, level } = group;
  return (
    <tr className="group-line" data-at={at} aria-rowindex={at + 1}>
      <td colSpan={span}>
        <button
          type="button"
          aria-expanded={!isCollapsed}
          style={{ marginLeft: INDENT * level }}
          onClick={() => onToggle(path)}
        >
          <Icon name={isCollapsed ? "chevronRight" : "chevronDown"} />
          <b>{label}</b>
          <span className="count">{count}</span>
          {totals.length > 0 && <span className="count sum">{totals.map(groupTotalText).join(", ")}</span>}
        </button>
      </td>
    </tr>
  );
});
