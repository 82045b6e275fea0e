/*
 * Shows what can be read and changed about the selected markups. The first record leads: its
 * style, colours and hatch fill the form, whatever the others have. editableProperties decides
 * what is offered, and the helpers at the end turn that into the form's flags and the text box
 * fields. Style edits go out through applySelectionStyle and editSelectionStyle, which get the
 * change but no records from here, whereas a stamp status is sent to the engine with the record's
 * id.
 */
import { CountSymbolFields } from "@app/measure/tool-options/CountSymbolFields";
import { isFixed, type MarkupRow } from "@app/model/markupRow";
import { riseText } from "@app/model/measuring/quantity-units/quantityTexts";
import { builtInStampStatuses } from "@app/model/stamps/builtInStamps";
import { cloudAllowed } from "@app/model/tool-registry/styleChoices";
import { hatchAllowed, type StyleProperty } from "@app/model/tool-registry/styleProperties";
import { countText } from "@app/model/wording";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { Choice } from "@app/widgets/field/choices";
import { FieldRow } from "@app/widgets/field/FieldRow";
import { MARKUP_TYPE_NAMES } from "@quorvel/annotations/model/markupRecord";
import { type ShownFields, StyleForm, type TextBoxFields } from "../form/StyleForm";
import { MeasureEditFields, SizeField } from "../MeasureEditFields";
import { editableProperties } from "../selectedRows";
import { applySelectionStyle, editSelectionStyle, formStyleOfMarkup } from "./selectionStyle";

interface SelectionPropertiesProps {
  /** At least one; the first one leads. */
  readonly records: readonly MarkupRow[];
}

export function SelectionProperties({ records }: SelectionPropertiesProps) {
  const [first] = records;
  // An empty selection draws nothing, although the props ask for at least one record.
  if (!first) return null;
  // Null for several records. This turns off the stamp status, the measurement and the count
  // symbol, which are read from one markup.
  const single = records.length === 1 ? first : null;
  return (
    <>
      <h2>
        {single
          ? `${MARKUP_TYPE_NAMES[single.kind]} on page ${single.page}`
          : `${countText(records.length, "markup")} selected`}
      </h2>
      {single?.stampStatus && <StampStatus record={single} status={single.stampStatus} />}
      {single?.measurement && <Measurement record={single} />}
      {!single && <SizeField records={records} place="properties" />}
      <SelectionStyle key={first.id} records={records} first={first} />
      {single?.kind === "count" && single.props?.countSymbol && !isFixed(single) && (
        <section>
          <h3>Symbol</h3>
          <CountSymbolFields
            key={single.id}
            values={single.props.countSymbol}
            onChange={(countSymbol) => editSelectionStyle({ countSymbol })}
          />
        </section>
      )}
    </>
  );
}

/** Locked, or somebody else's. */
function StampStatus({ record, status }: { readonly record: MarkupRow; readonly status: string }) {
  // A status that is not built in goes to the end of the list, so that the choice can show it. The
  // set keeps a built-in one from appearing twice.
  const statuses = [...new Set<string>([...builtInStampStatuses, status])];
  return (
    <FieldRow label="Status">
      <Choice
        label="Stamp status"
        value={status}
        choices={statuses.map((value) => ({ value, label: value }))}
        disabled={isFixed(record)}
        onChange={(stampStatus) =>
          callEngine("Change stamp status", (adapter) => adapter.updateMarkups([record.id], { stampStatus }))
        }
      />
    </FieldRow>
  );
}

/**
 * Needs a record with a measurement; the parent checks that before drawing it.
 */
function Measurement({ record }: { readonly record: MarkupRow }) {
  const measurement = record.measurement!;
  const rise = riseText(measurement);
  // What is only counted needs none.
  const scale = measurement.noScale ? "not set" : measurement.scale;
  return (
    <section key={record.id}>
      <strong className="result">{measurement.display}</strong>
      {rise && <p className="quiet">{rise}</p>}
      {scale && <p className="quiet">Scale {scale}</p>}
      <MeasureEditFields record={record} where="panel" />
    </section>
  );
}

/**
 * The parent keys this by the first record's id, so state inside the form, such as an unfolded
 * palette or a slider being dragged, starts afresh when another markup leads.
 */
function SelectionStyle({ records, first }: SelectionPropertiesProps & { readonly first: MarkupRow }) {
  const offered = editableProperties(records);
  // Without any editable property the form gives way to the reason.
  if (offered.length === 0) return <p className="quiet">{refusalText(records)}</p>;
  const { style, props = {} } = first;
  // These values fill the number fields when the leading markup has no hatch settings, so they are
  // not empty once a pattern is picked.
  const { hatch = "none", hatchSpacing = 6, hatchWidth = 0.75, hatchAngle = 45 } = props;
  // A hatch lies in a fill, so the fill colour must be on offer too.
  const isHatched = offered.includes("fillColor") && hatchAllowed(records);
  return (
    <StyleForm
      style={formStyleOfMarkup(first)}
      onChange={applySelectionStyle}
      shown={shownFields(records, offered)}
      fillOpacity={
        offered.includes("fillOpacity") && style.fill
          ? { value: props.fillOpacity ?? 1, onChange: (fillOpacity) => editSelectionStyle({ fillOpacity }) }
          : undefined
      }
      textBox={textBoxOf(records, offered)}
      hatch={
        isHatched
          ? {
              pattern: hatch === "diagonal" || hatch === "cross" ? hatch : "none",
              ...{ spacing: hatchSpacing, width: hatchWidth, angle: hatchAngle },
              // Translates the form's names into those of the markup. The checks are against
              // undefined and not for truth, so an angle of 0 gets through. Settings that were not
              // changed are left out, not sent as undefined.
              onChange: ({ pattern, spacing, width, angle }) =>
                editSelectionStyle({
                  ...(pattern !== undefined && { hatch: pattern }),
                  ...(spacing !== undefined && { hatchSpacing: spacing }),
                  ...(width !== undefined && { hatchWidth: width }),
                  ...(angle !== undefined && { hatchAngle: angle }),
                }),
            }
          : undefined
      }
    />
  );
}

/**
 * One record is enough to give the reason for the whole selection. A lock is named before
 * ownership, so a selection with both reads "Locked."
 */
function refusalText(records: readonly MarkupRow[]): string {
  if (records.some(({ locked }) => locked)) return "Locked.";
  return records.some(({ notMine }) => notMine) ? "Made by somebody else." : "No style to change.";
}

export function shownFields(records: readonly MarkupRow[], offered: readonly StyleProperty[]): ShownFields {
  // One of the names is enough: ends is shown when only lineStart is offered.
  const has = (...properties: StyleProperty[]) => properties.some((property) => offered.includes(property));
  // cloudAllowed is asked about the kinds of the whole selection, but whether the cloudy border is
  // on is read from the first record alone. If it isn't allowed, the cloud key is missing, and
  // StyleForm goes by its presence.
  const kinds = records.map(({ kind }) => kind);
  const [first] = records;
  const kind = kinds.every((one) => one === "cloud") ? "cloud" : (first?.kind ?? "");
  return {
    color: has("lineColor"),
    width: has("lineWidth"),
    lineStyle: has("lineStyle"),
    ends: has("lineStart", "lineEnd"),
    fill: has("fillColor"),
    opacity: has("lineOpacity"),
    font: has("font", "fontSize"),
    text: has("decoration", "textAlign"),
    ...(cloudAllowed(kinds) && { cloud: { kind, on: first?.props?.cloudBorder === true } }),
  };
}

/** Text boxes alone have a border and a text with colours of their own. */
export function textBoxOf(records: readonly MarkupRow[], offered: readonly StyleProperty[]): TextBoxFields | undefined {
  // This also holds for an empty list, hence the separate check for a first record.
  const isTextBox = records.every(({ kind }) => kind === "freeText");
  const [first] = records;
  // Colour and width must both be editable. Otherwise the form falls back to its ordinary
  // sections.
  if (!first || !isTextBox || !offered.includes("lineColor") || !offered.includes("lineWidth")) return undefined;
  const { color, props, style } = first;
  // Text without a font colour of its own shows the markup's colour, which is the border's too. A
  // negative width counts as no border and shows as 0.
  return {
    textColour: props?.fontColor ?? color,
    borderColour: color,
    borderWidth: Math.max(0, style.width),
    onTextColour: (fontColor) => editSelectionStyle({ fontColor }),
    // A box without a border also gets a width of 1, or the picked colour would not be seen.
    onBorderColour: (lineColor) => editSelectionStyle({ lineColor, ...(style.width <= 0 && { lineWidth: 1 }) }),
    // Taking the border away also resets the line style, so no dashes are left behind for a border
    // added later.
    onBorderWidth: (width) =>
      editSelectionStyle(width > 0 ? { lineWidth: width } : { lineWidth: 0, lineStyle: "solid" }),
  };
}
