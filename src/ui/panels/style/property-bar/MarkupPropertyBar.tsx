/*
 * Shows the property bar for the selected markups. The rows decide which properties are offered,
 * `groups` gives their order and dividers, and a PropertyControl draws each one with the value
 * that the markups share. The bar only reads; the controls apply the edits.
 */
import "../style.css";
import type { MarkupRow } from "@app/model/markupRow";
import { cloudAllowed } from "@app/model/tool-registry/styleChoices";
import { commonStyleValue, type StyleProperty } from "@app/model/tool-registry/styleProperties";
import { editableProperties, useSelectedRows } from "../selectedRows";
import { type CloudChoice, PropertyControl } from "./PropertyControl";

/** What stands together between two dividers. */
const groups: readonly (readonly StyleProperty[])[] = [
  ["font", "fontColor", "fontSize", "decoration", "textAlign"],
  ["lineColor", "lineWidth", "lineStyle", "lineOpacity"],
  ["lineStart", "lineEnd"],
  ["fillColor", "fillOpacity"],
  ["countStyle"],
];

/** The looks that the selected markups have in common, each with the value that they share. */
export function MarkupPropertyBar() {
  const rows = useSelectedRows();
  const offered = editableProperties(rows);
  // A single locked markup in the selection empties this list, and the whole bar goes.
  if (offered.length === 0) return null;
  // Worked out once from all rows, and passed to each control though only the line style uses it.
  const cloud = cloudChoice(rows);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a group of buttons, not of fields
    <div className="property-bar" role="group" aria-label="Markup properties">
      {groups
        .map((group) => group.filter((property) => offered.includes(property)))
        .filter((group) => group.length > 0)
        .map((group) => (
          <span key={group[0]} className="group">
            <i className="divider" />
            {group.map((property) => (
              <PropertyControl
                key={property}
                property={property}
                value={commonStyleValue(rows, property)}
                cloud={cloud}
              />
            ))}
          </span>
        ))}
    </div>
  );
}

function cloudChoice(rows: readonly MarkupRow[]): CloudChoice {
  if (!cloudAllowed(rows.map(({ kind }) => kind))) return "none";
  // Only a selection made up entirely of clouds is "plain". A cloud together with a rectangle
  // gives "border", provided cloudAllowed accepts both kinds.
  return rows.every(({ kind }) => kind === "cloud") ? "plain" : "border";
}
