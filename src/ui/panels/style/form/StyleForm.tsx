/*
 * Lays out the controls for a style in sections and reports each edit through onChange as a
 * partial style. It keeps no style of its own: values come in as props, and the shown flags decide
 * which fields appear. A text box is the special case, with callbacks of its own for text and
 * border, and a Border section in place of the Line section. Line styles and line endings go
 * through helpers that fall back to the boolean fields of the style when reading and set both
 * forms when writing.
 */
import "../style.css";
import {
  borderWidthChoices,
  parseBorderWidth,
  parseLineWidth,
  typedNumber,
} from "@app/adapter/tools/drawing-tools/styleFields";
import { textStyleToToolStyle } from "@app/adapter/tools/drawing-tools/textLook";
import type { ToolStyle } from "@app/model/saved-tools/toolStyle";
import { type LineStyle, lineEndingNames, lineEndings } from "@app/model/tool-registry/styleChoices";
import { lineStyleShown } from "@app/model/tool-registry/styleProperties";
import { fontFamilyList } from "@app/ui/sheet/text-editor/model/textLook";
import { Choice } from "@app/widgets/field/choices";
import { FieldRow } from "@app/widgets/field/FieldRow";
import { TypedField } from "@app/widgets/field/TypedField";
import { clamp } from "@quorvel/core/geometry/numbers";
import { TextStyleRow } from "../TextStyleRow";
import { HatchFields, type HatchFieldsProps, OpacityField, WidthField } from "./fields";
import { LineStyleSelect } from "./LineStyleSelect";
import { PaletteGrid } from "./PaletteGrid";

/** The parts of a style that can be changed here. */
export interface ShownFields {
  readonly color: boolean;
  readonly width: boolean;
  readonly lineStyle: boolean;
  /**
   * Has no effect on a text box, whose Border section offers no endings.
   */
  readonly ends: boolean;
  readonly fill: boolean;
  readonly opacity: boolean;
  readonly font: boolean;
  readonly text: boolean;
  /** Given where the line may be a cloud. */
  readonly cloud?: { readonly kind: string; readonly on: boolean };
}

/** The text and the border of a text box, whose style has one colour for both. */
export interface TextBoxFields {
  readonly textColour: string;
  readonly borderColour: string;
  /** 0 without a border. */
  readonly borderWidth: number;
  /**
   * The palette grid can report null, but the form drops that before it gets here, so this and
   * onBorderColour receive a colour.
   */
  readonly onTextColour: (colour: string) => void;
  readonly onBorderColour: (colour: string) => void;
  readonly onBorderWidth: (width: number) => void;
}

interface StyleFormProps {
  readonly style: ToolStyle;
  /**
   * Holds just the properties that were changed. The receiver has to leave the rest of the style
   * as it is.
   */
  readonly onChange: (change: Partial<ToolStyle>) => void;
  readonly shown: ShownFields;
  /** Given where the fill has an opacity of its own. */
  readonly fillOpacity?: { readonly value: number; readonly onChange: (opacity: number) => void };
  /**
   * Its presence alone switches the form to the layout for text boxes. The text colour also needs
   * shown.text, since it sits in that section.
   */
  readonly textBox?: TextBoxFields;
  readonly hatch?: HatchFieldsProps;
}

/** The slider of lines has no place for none. */
const lineWidthSteps = borderWidthChoices.slice(1);
/**
 * In points. Taken when the typed size is 0 or can't be read.
 */
const DEFAULT_FONT_SIZE = 12;

/** Every part of a style that a tool or the selected markups have. */
export function StyleForm({ style, onChange, shown, fillOpacity, textBox, hatch }: StyleFormProps) {
  // Built once and placed in one of two spots: inside the Text section where there is one, or else
  // in a section without a heading at the end.
  const fonts = shown.font && <FontFields style={style} onChange={onChange} />;
  // The colour and width of a text box belong to its border, so the Line section is left out for
  // it. For other styles one of the four parts is enough to show the heading.
  const hasLine = !textBox && (shown.color || shown.width || shown.lineStyle || shown.ends);
  return (
    <div className="style-form">
      {shown.text && (
        <section>
          <h3>Text</h3>
          {fonts}
          <TextStyleRow
            look={{ ...style, align: style.textAlign, verticalAlign: style.textVerticalAlign }}
            onChange={(change) => onChange(textStyleToToolStyle(change))}
          />
          {textBox && (
            <PaletteGrid
              kind="text"
              label="Text colour"
              value={textBox.textColour}
              onPick={(colour) => colour && textBox.onTextColour(colour)}
            />
          )}
        </section>
      )}
      {textBox && (
        <section>
          <h3>Border</h3>
          <PaletteGrid
            kind="line"
            label="Border colour"
            value={textBox.borderColour}
            onPick={(colour) => colour && textBox.onBorderColour(colour)}
          />
          <WidthField
            label="Border width"
            value={textBox.borderWidth}
            steps={borderWidthChoices}
            parse={parseBorderWidth}
            onChange={textBox.onBorderWidth}
          />
          {shown.lineStyle && <LineStyleField style={style} cloud={shown.cloud} onChange={onChange} />}
        </section>
      )}
      {hasLine && (
        <section>
          <h3>Line</h3>
          {shown.color && (
            <PaletteGrid
              kind="line"
              label="Line colour"
              value={style.color}
              onPick={(color) => color && onChange({ color })}
            />
          )}
          {shown.width && (
            <WidthField
              label="Line width"
              value={style.width}
              steps={lineWidthSteps}
              parse={parseLineWidth}
              onChange={(width) => onChange({ width })}
            />
          )}
          {shown.lineStyle && <LineStyleField style={style} cloud={shown.cloud} onChange={onChange} />}
          {shown.ends && <EndingFields style={style} onChange={onChange} />}
        </section>
      )}
      {shown.fill && (
        <section>
          <h3>Fill</h3>
          <PaletteGrid kind="fill" label="Fill colour" value={style.fill} onPick={(fill) => onChange({ fill })} />
          {fillOpacity && style.fill && <OpacityField label="Fill opacity" {...fillOpacity} />}
          {hatch && style.fill && <HatchFields {...hatch} />}
        </section>
      )}
      {shown.opacity && (
        <section>
          <OpacityField label="Opacity" value={style.opacity} onChange={(opacity) => onChange({ opacity })} />
        </section>
      )}
      {!shown.text && fonts && <section>{fonts}</section>}
    </div>
  );
}

type FieldsProps = Pick<StyleFormProps, "style" | "onChange">;

function FontFields({ style, onChange }: FieldsProps) {
  const { fontFamily, fontSize } = style;
  return (
    <>
      <FieldRow label="Font">
        <Choice
          label="Font"
          value={fontFamily}
          choices={fontFamilyList(fontFamily).map((family) => ({ value: family, label: family }))}
          onChange={(family) => onChange({ fontFamily: family })}
        />
      </FieldRow>
      <FieldRow label="Size">
        <TypedField
          label="Font size"
          value={String(fontSize)}
          unit="pt"
          inputMode="decimal"
          read={readFontSize}
          onCommit={(size) => onChange({ fontSize: size })}
        />
      </FieldRow>
    </>
  );
}

/**
 * Refuses nothing, as every text ends up as a size. A "pt" at the end is taken off first, then the
 * number is brought into 4 to 144: "200pt" gives 144 and "2" gives 4. A typed 0 gives 12 and not
 * 4, because the fallback comes before the clamping.
 */
function readFontSize(text: string): number {
  const size = typedNumber(text.replace(/pt\s*$/i, "")) || DEFAULT_FONT_SIZE;
  return clamp(size, 4, 144);
}

/** The style that the line has to people's eyes. */
export function shownLineStyle(
  { lineStyle, dashed }: Pick<ToolStyle, "lineStyle" | "dashed">,
  cloud: ShownFields["cloud"],
): LineStyle {
  // A lineStyle that is set wins over dashed, even where the two disagree. With dashed alone the
  // line counts as "dash".
  const own = lineStyle ?? (dashed ? "dash" : "solid");
  // The cloud's kind and its border flag may lead to another style than the line's own. Where
  // lineStyleShown has no answer, the own style stands.
  return lineStyleShown(cloud?.kind ?? "", own, cloud?.on) ?? own;
}

/** What picking a line style changes. A cloud stays one; other shapes get a cloudy border, or lose it. */
export function lineStyleChange(picked: LineStyle, cloud: ShownFields["cloud"]): Partial<ToolStyle> {
  // "cloud" is not written as a lineStyle. It becomes the cloudBorder flag over a solid line, and
  // shownLineStyle has to turn that back into what the user sees. A markup whose kind is "cloud"
  // gets no flag, only the solid line.
  if (picked === "cloud") {
    return { ...(cloud?.kind !== "cloud" && { cloudBorder: true }), lineStyle: "solid", dashed: false };
  }
  // The flag is cleared on each other pick, whether or not it was on. Without a cloud entry, or
  // for the kind "cloud", the key is left out altogether, so no cloudBorder reaches markups that
  // have no use for it.
  const losesCloud = cloud && cloud.kind !== "cloud";
  // dashed is written along with lineStyle, since shownLineStyle falls back to it. Picking "dash"
  // for a shape with a cloudy border gives lineStyle "dash", dashed true and cloudBorder false.
  return { lineStyle: picked, dashed: picked !== "solid", ...(losesCloud && { cloudBorder: false }) };
}

/**
 * Serves the Border and the Line section, which never appear together. A cloud entry makes the
 * cloud available by being there, whatever its on says.
 */
function LineStyleField({ style, cloud, onChange }: FieldsProps & Pick<ShownFields, "cloud">) {
  return (
    <FieldRow label="Style">
      <LineStyleSelect
        value={shownLineStyle(style, cloud)}
        withCloud={cloud !== undefined}
        onPick={(picked) => onChange(lineStyleChange(picked, cloud))}
      />
    </FieldRow>
  );
}

/**
 * Built once on loading, as both ends of a line offer the same list.
 */
const endingChoices = lineEndings.map((value) => ({ value, label: lineEndingNames[value] }));

/**
 * Each end has a named ending and an arrow flag. The name wins where it is set, so "None" shows no
 * ending even with the flag on; without a name the flag gives "OpenArrow" or "None". A pick writes
 * both, which keeps them in step: "None" clears the flag and any other ending sets it.
 */
function EndingFields({ style, onChange }: FieldsProps) {
  const { startEnding, endEnding, startArrow, endArrow } = style;
  return (
    <>
      <FieldRow label="Start">
        <Choice
          label="Line start"
          value={startEnding ?? (startArrow ? "OpenArrow" : "None")}
          choices={endingChoices}
          onChange={(ending) => onChange({ startEnding: ending, startArrow: ending !== "None" })}
        />
      </FieldRow>
      <FieldRow label="End">
        <Choice
          label="Line end"
          value={endEnding ?? (endArrow ? "OpenArrow" : "None")}
          choices={endingChoices}
          onChange={(ending) => onChange({ endEnding: ending, endArrow: ending !== "None" })}
        />
      </FieldRow>
    </>
  );
}
