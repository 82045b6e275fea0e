/*
 * Draws the control for one style property in the bar: a button that shows the current value and,
 * for most properties, a popup to change it. PropertyControl chooses the kind of control; lists,
 * colours, alignment and marker shapes share PropertyPopup, while the text decorations are plain
 * toggles. A pick is turned into a style edit and handed to applyBarStyle. No control remembers
 * its value: what it shows comes from `value`, so it changes once the markups do.
 */
import {
  barFonts,
  barLineWidths,
  countShapes,
  type LineStyle,
  lineEndingNames,
  lineEndings,
  lineStyleChoices,
  lineStyleNames,
  opacitySteps,
  opacityText,
  textSizes,
} from "@app/model/tool-registry/styleChoices";
import { type StyleProperty, type StyleValue, stylePropertyLabels } from "@app/model/tool-registry/styleProperties";
import { appStore } from "@app/state/app-store/appStore";
import type { StyleEdit } from "@app/state/engine-access/operations/styles";
import { closePopup, togglePopup, useIsPopupOpen } from "@app/state/namedPopup";
import { cssFamily } from "@app/ui/sheet/text-editor/model/surfaceContent";
import { applyBarStyle } from "@app/widgets/bar-controls/applyBarStyle";
import { BarButton, type BarButtonProps } from "@app/widgets/bar-controls/BarButton";
import {
  horizontalAlignments,
  type TextStyleFlag,
  textStyleFlags,
  verticalAlignments,
} from "@app/widgets/bar-controls/textChoices";
import { classNames } from "@app/widgets/classNames";
import { Menu } from "@app/widgets/menu/Menu";
import { Popup } from "@app/widgets/popup/Popup";
import {
  CountShapePreview,
  countShapeName,
  LineEndingPreview,
  LineStylePreview,
  LineWidthPreview,
} from "@app/widgets/style-previews/stylePreviews";
import type { LineEnding } from "@quorvel/annotations/geometry/paths/pathOp";
import type { CountShape } from "@quorvel/annotations/model/data-records/countStyle";
import { type ReactNode, type RefObject, useEffect, useRef } from "react";
import { TextStyleRow } from "../TextStyleRow";
import { SwatchPicker } from "./SwatchPicker";

/** What "Cloud" does among the line styles: a cloud only loses its dashes, other shapes get a cloudy border. */
export type CloudChoice = "none" | "border" | "plain";

interface PropertyControlProps {
  readonly property: StyleProperty;
  /** Undefined where the markups differ. */
  readonly value: StyleValue | undefined;
  /**
   * Matters for the line style only.
   */
  readonly cloud: CloudChoice;
}

/**
 * Undefined and null mean different things in `value`: undefined is a mixed selection, null is a
 * real value such as no fill. The checks below keep them apart.
 */
export function PropertyControl({ property, value, cloud }: PropertyControlProps) {
  switch (property) {
    case "font":
      return (
        <ListControl
          property={property}
          value={value}
          face={value === undefined ? "Font" : String(value)}
          choices={barFonts.map((font) => ({
            value: font,
            label: font,
            face: (
              <span className="font-sample" style={{ fontFamily: cssFamily(font) }}>
                Aa
              </span>
            ),
          }))}
          editOf={(fontFamily) => ({ fontFamily })}
        />
      );
    // `editOf` hands a missing colour straight back, and ColourControl then applies nothing, so
    // text can't be left without a colour.
    case "fontColor":
      return (
        <ColourControl
          property={property}
          value={value}
          face={
            <span className="letter" style={{ borderColor: textOf(value) }}>
              A
            </span>
          }
          editOf={(fontColor) => fontColor && { fontColor }}
        />
      );
    // A size that isn't among textSizes still shows on the button; the list then has no checked
    // row.
    case "fontSize":
      return (
        <ListControl
          property={property}
          value={value}
          face={value === undefined ? "" : String(value)}
          choices={textSizes.map((size) => ({ value: size, label: `${size} pt` }))}
          editOf={(fontSize) => ({ fontSize })}
        />
      );
    // A mixed selection becomes "", which shows all the toggles as off, so the first click on one
    // switches it on.
    case "decoration":
      return <DecorationButtons letters={textOf(value) ?? ""} />;
    case "textAlign":
      return <AlignmentControl value={textOf(value) ?? ""} />;
    case "lineColor":
      return (
        <ColourControl
          property={property}
          value={value}
          face={<ColourFace colour={value} />}
          editOf={(lineColor) => lineColor && { lineColor }}
        />
      );
    case "lineWidth":
      return (
        <ListControl
          property={property}
          value={value}
          face={typeof value === "number" ? `${value} pt` : "pt"}
          choices={barLineWidths.map((width) => ({
            value: width,
            label: `${width} pt`,
            face: <LineWidthPreview width={width} />,
          }))}
          editOf={(lineWidth) => ({ lineWidth })}
        />
      );
    // "cloud" is listed where the shapes allow it, and also where it is the current value, since
    // otherwise no row could be checked. A mixed selection previews a solid line but checks
    // nothing.
    case "lineStyle":
      return (
        <ListControl
          property={property}
          value={value}
          face={<LineStylePreview style={(value as LineStyle | undefined) ?? "solid"} />}
          choices={lineStyleChoices(cloud !== "none" || value === "cloud").map((style) => ({
            value: style,
            label: lineStyleNames[style],
            face: <LineStylePreview style={style} />,
          }))}
          editOf={(style) => lineStyleEdit(style, cloud)}
        />
      );
    // `||` rather than `??`, so that an empty text also falls back to the percent sign.
    case "lineOpacity":
      return (
        <ListControl
          property={property}
          value={value}
          face={opacityText(value) || "%"}
          choices={opacityChoices}
          editOf={(lineOpacity) => ({ lineOpacity })}
        />
      );
    // One branch serves both ends: the computed key gives { lineStart: ending } or { lineEnd:
    // ending }, and `isStart` picks the matching preview.
    case "lineStart":
    case "lineEnd":
      return (
        <ListControl
          property={property}
          value={value}
          face={
            <LineEndingPreview
              ending={(value as LineEnding | undefined) ?? "None"}
              isStart={property === "lineStart"}
            />
          }
          choices={lineEndings.map((ending) => ({
            value: ending,
            label: lineEndingNames[ending],
            face: <LineEndingPreview ending={ending} isStart={property === "lineStart"} />,
          }))}
          editOf={(ending) => ({ [property]: ending })}
        />
      );
    // Here null is a valid pick. It is wrapped in an object, { fillColor: null }, so ColourControl
    // doesn't take it for a pick without effect.
    case "fillColor":
      return (
        <ColourControl
          property={property}
          value={value}
          face={<ColourFace colour={value} />}
          withNone
          editOf={(fillColor) => ({ fillColor })}
        />
      );
    // Null means that there is no fill whose opacity could be set, so the button is disabled. A
    // mixed selection is undefined and stays enabled.
    case "fillOpacity":
      return (
        <ListControl
          property={property}
          value={value}
          face={opacityText(value) || "100%"}
          disabled={value === null}
          choices={opacityChoices}
          editOf={(fillOpacity) => ({ fillOpacity })}
        />
      );
    case "countStyle":
      return <ShapeControl shape={value as CountShape | undefined} />;
  }
}

/**
 * Made once when the module loads, and shared by the line and fill opacity lists.
 */
const opacityChoices = opacitySteps.map((opacity) => ({ value: opacity, label: opacityText(opacity) }));

/**
 * Numbers, null and mixed values all become undefined, so callers can use the result as a CSS
 * colour or give it a default.
 */
function textOf(value: StyleValue | undefined): string | undefined {
  return typeof value === "string" ? value : undefined;
}

/** Empty where the markups differ. */
function ColourFace({ colour }: { readonly colour: StyleValue | undefined }) {
  // Null gets the "none" class as the sign for no colour, while a mixed value leaves a bare swatch
  // without a background.
  return <i className={classNames("swatch", colour === null && "none")} style={{ background: textOf(colour) }} />;
}

/**
 * For clouds alone, "cloud" means dropping the dashes, hence "solid"; for other shapes it switches
 * the cloudy border on. Any other style is sent by itself, without a word about the border.
 */
export function lineStyleEdit(style: LineStyle, cloud: CloudChoice): StyleEdit {
  if (style !== "cloud") return { lineStyle: style };
  return cloud === "plain" ? { lineStyle: "solid" } : { cloudBorder: true };
}

interface PropertyPopupProps extends Pick<BarButtonProps, "face" | "icon" | "disabled"> {
  readonly property: StyleProperty;
  /** What opens at the button. */
  readonly children: (button: RefObject<HTMLButtonElement | null>) => ReactNode;
}

/**
 * The popup name is made from the property, as in "prop-lineWidth". The store's `popup` is
 * compared with that one name, so a control is open only while its own name stands there.
 */
function PropertyPopup({ property, children, ...look }: PropertyPopupProps) {
  const button = useRef<HTMLButtonElement>(null);
  const name = `prop-${property}`;
  const isOpen = useIsPopupOpen(name);
  // With other markups the control may go while it is open: it must not come back so.
  useEffect(
    () => () => {
      // The store is asked at the time of unmounting, because `isOpen` from the render that set up
      // the effect could be out of date. Without the check, a control that goes would close a
      // popup belonging to another.
      if (appStore.get().popup === name) closePopup();
    },
    [name],
  );
  // `children` is a function so that the popup's content is built only while it is open, and gets
  // the button as its anchor.
  return (
    <>
      <BarButton
        ref={button}
        label={stylePropertyLabels[property]}
        arrow
        opens={isOpen}
        onClick={() => togglePopup(name)}
        {...look}
      />
      {isOpen && children(button)}
    </>
  );
}

/**
 * `Value` ties the choices to `editOf`: a list of widths passes on numbers, not the strings that
 * the menu works with.
 */
interface ListControlProps<Value extends string | number> extends Omit<PropertyPopupProps, "children"> {
  readonly value: StyleValue | undefined;
  readonly choices: readonly { readonly value: Value; readonly label: string; readonly face?: ReactNode }[];
  readonly editOf: (value: Value) => StyleEdit;
}

/**
 * Menu rows have string ids, so a pick is looked up again among the choices: width 2 has the id
 * "2", and `editOf` gets the number 2. The lookup finds a match because the ids come from the same
 * choices, which must therefore differ as strings. A mixed value equals no choice and leaves all
 * rows unchecked.
 */
function ListControl<Value extends string | number>({ value, choices, editOf, ...control }: ListControlProps<Value>) {
  return (
    <PropertyPopup {...control}>
      {(button) => (
        <Menu
          label={stylePropertyLabels[control.property]}
          rows={choices.map((choice) => ({
            id: String(choice.value),
            label: choice.label,
            face: choice.face,
            radio: true,
            checked: choice.value === value,
          }))}
          onPick={(id) => applyBarStyle(editOf(choices.find((choice) => String(choice.value) === id)!.value))}
          onClose={closePopup}
          anchor={button}
        />
      )}
    </PropertyPopup>
  );
}

/**
 * `editOf` may return "" as well as null, because `colour && {...}` gives back the colour itself
 * when it is falsy.
 */
interface ColourControlProps extends Omit<PropertyPopupProps, "children"> {
  readonly value: StyleValue | undefined;
  readonly withNone?: boolean;
  /** Null for a pick that changes nothing. */
  readonly editOf: (colour: string | null) => StyleEdit | "" | null;
}

function ColourControl({ value, withNone, editOf, ...control }: ColourControlProps) {
  const pick = (colour: string | null) => {
    const edit = editOf(colour);
    // Skips picks without effect. The popup isn't closed here, so that another colour can be
    // tried.
    if (edit) applyBarStyle(edit);
  };
  return (
    <PropertyPopup {...control}>
      {(button) => (
        <Popup anchor={button} label={stylePropertyLabels[control.property]} onClose={closePopup} isForDrawing>
          <SwatchPicker value={value} withNone={withNone} onPick={pick} />
        </Popup>
      )}
    </PropertyPopup>
  );
}

/**
 * The letters that stand for each flag in the decoration value: "bi" is bold and italic.
 */
const flagLetters: { readonly [flag in TextStyleFlag]: string } = {
  bold: "b",
  italic: "i",
  underline: "u",
  strikeout: "s",
};

/**
 * Each button flips its own flag and mentions no other: with "bi", a click on bold sends { bold:
 * false } and leaves italic alone.
 */
function DecorationButtons({ letters }: { readonly letters: string }) {
  return textStyleFlags.map(({ key, label, icon }) => {
    const isOn = letters.includes(flagLetters[key]);
    return (
      <BarButton
        key={key}
        icon={icon}
        label={label}
        pressed={isOn}
        onClick={() => applyBarStyle({ [key]: !isOn }, false)}
      />
    );
  });
}

/** `value` names both alignments: "left top". */
function AlignmentControl({ value }: { readonly value: string }) {
  // "left top" gives "left" and "top". A mixed selection arrives as "", which gives an empty
  // `across` and an undefined `down`.
  const [across, down] = value.split(" ");
  // The button needs an icon, so an unknown horizontal alignment falls back to the first choice.
  // The vertical one has no icon on the button and may stay undefined.
  const align = horizontalAlignments.find((choice) => choice.value === across) ?? horizontalAlignments[0]!;
  const verticalAlign = verticalAlignments.find((choice) => choice.value === down)?.value;
  return (
    <PropertyPopup property="textAlign" icon={align.icon}>
      {(button) => (
        <Popup anchor={button} label={stylePropertyLabels.textAlign} onClose={closePopup}>
          <TextStyleRow
            look={{ align: align.value, verticalAlign }}
            parts={["across", "down"]}
            onChange={(change) => applyBarStyle(change, false)}
          />
        </Popup>
      )}
    </PropertyPopup>
  );
}

/**
 * With mixed markers the button previews a circle, but the grid compares with `shape` itself, so
 * no shape looks pressed.
 */
function ShapeControl({ shape }: { readonly shape: CountShape | undefined }) {
  return (
    <PropertyPopup property="countStyle" face={<CountShapePreview shape={shape ?? "circle"} />}>
      {(button) => (
        <Popup anchor={button} label={stylePropertyLabels.countStyle} onClose={closePopup}>
          {/* biome-ignore lint/a11y/useSemanticElements: a group of buttons, not of fields */}
          <div className="shape-grid" role="group" aria-label="Marker shape">
            {countShapes.map((choice) => (
              <BarButton
                key={choice}
                label={countShapeName(choice)}
                face={<CountShapePreview shape={choice} />}
                pressed={choice === shape}
                onClick={() => applyBarStyle({ countShape: choice })}
              />
            ))}
          </div>
        </Popup>
      )}
    </PropertyPopup>
  );
}
