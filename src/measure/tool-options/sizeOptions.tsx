/*
 * Draws the fields for depth, height, openings, slope and the gap closed when filling. Apart from
 * the gap, each size field has two sources: when the selection suits the field, it shows and edits
 * the selected takeoffs in their own unit, and otherwise it shows and sets the tool's input for
 * new ones. Takeoff details are read during render, so these fields subscribe to `markups` just to
 * be drawn again after an edit. The gap is stored in points of paper and is converted to and from
 * the page's unit at the field.
 */
import { refuseNumber, withoutThousands } from "@app/model/measuring/quantity-units/typedNumbers";
import { refuse } from "@app/model/refusal";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useMeasureStore } from "@app/state/panel-stores/hooks";
import type { MeasureState } from "@app/state/panel-stores/measureStore";
import { sizeIn } from "@app/state/panel-stores/typedSizes";
import { Choice } from "@app/widgets/field/choices";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { type DrawingScale, isValidDrawingScale, metresPerPoint } from "@quorvel/measure/scales/drawingScale";
import { isImperialUnit, metresPerUnit } from "@quorvel/measure/units/units";
import { CheckedField } from "../CheckedField";
import {
  setOpeningsOfWalls,
  setSlopeRise,
  setWallOrVolumeSize,
  sharedOpeningsOf,
  sharedSizeOf,
  takeoffDetails,
} from "../details/edits/takeoffInputs";
import { setToolInputs } from "../details/edits/toolInputs";
import { parseOpenings, parseRise, parseSize } from "../details/edits/typedInputs";
import { Option, useInputUnit } from "./optionParts";

export function DepthField() {
  return <SizeField kind="volume" input="depth" label="Depth" help="Depth for new volumes" />;
}

export function HeightField() {
  return <SizeField kind="wall" input="height" label="Height" help="Height for new wall areas" />;
}

/**
 * `kind` tells which selected takeoffs the field may edit, and `input` which tool input it falls
 * back on. The two have to match: wall with height, volume with depth.
 */
interface SizeFieldProps {
  readonly kind: "wall" | "volume";
  readonly input: "height" | "depth";
  readonly label: string;
  readonly help: string;
}

function SizeField({ kind, input, label, help }: SizeFieldProps) {
  const ownUnit = useInputUnit();
  const stored = useMeasureStore((state) => sizeIn(state, input, ownUnit));
  const selection = useAppStore((state) => state.selection);
  // Its values change with its row.
  useAppStore(({ markups }) => markups);
  const shared = sharedSizeOf(selection);
  // A selection that shares a size of the other kind is ignored, so the height field never shows
  // or changes the depth of volumes.
  const selected = shared?.kind === kind ? shared : null;
  // Tests `selected` and not its size: a null size means that the selected ones differ, and has to
  // reach the field as empty text so that "Varies" shows. Falling back on the stored size would
  // show a number that belongs to none of them.
  const size = selected ? selected.size : stored;
  return (
    <Option label={label}>
      <CheckedField
        label={label}
        help={help}
        placeholder="Varies"
        value={size === null ? "" : String(roundTo(size, 4))}
        unit={selected?.unit ?? ownUnit}
        read={parseSize}
        onTake={(value) => {
          // A null value changes neither the tool's input nor the selection.
          if (value === null) return;
          // The number was typed in the unit shown, which is the selection's. It becomes the
          // tool's input too only if that is also the input unit; otherwise 8 typed for feet would
          // be kept as 8 of another unit.
          if (!selected || selected.unit === ownUnit) setToolInputs({ [input]: value });
          if (selected) setWallOrVolumeSize(selection, value);
        }}
      />
    </Option>
  );
}

/** The one selected slope. */
function useSelectedSlope() {
  const id = useAppStore(({ selection }) => (selection.length === 1 ? selection[0] : undefined));
  // Its values change with its row.
  useAppStore(({ markups }) => markups);
  // Gives null for no selection, for several markups and for a takeoff that is no slope. The id is
  // returned with the details so that the caller can write the change back to the same markup.
  const details = id === undefined ? null : takeoffDetails(id);
  return id !== undefined && details?.kind === "slope" ? { id, ...details } : null;
}

export function OpeningsField() {
  const ownUnit = useInputUnit();
  const stored = useMeasureStore((state) => sizeIn(state, "openings", ownUnit));
  const selection = useAppStore((state) => state.selection);
  // Its values change with its row.
  useAppStore(({ markups }) => markups);
  const selected = sharedOpeningsOf(selection);
  // The same unit goes into the help text and into parseOpenings, so the sizes are read in the
  // unit the person was told.
  const unit = selected?.unit ?? ownUnit;
  // Null means that the selected walls differ, and 0 that there are no openings. Both leave the
  // field empty, and the placeholder tells them apart: "Varies" for null, an example size for 0.
  // When the text gives no area, selected walls receive null, while the tool's input becomes 0.
  const shown = selected ? selected.size : stored;
  const walls = !selected ? "new wall areas" : selection.length === 1 ? "this wall area" : "each of these wall areas";
  return (
    <Option label="Openings">
      <CheckedField
        label="Openings"
        help={`Openings taken off ${walls}: width x height in ${unit}, several separated by commas`}
        placeholder={shown === null ? "Varies" : "0.9x2.1"}
        value={shown ? String(roundTo(shown, 2)) : ""}
        read={(text) => parseOpenings(text, unit)}
        onTake={(area) => {
          // The door of one wall is in no other.
          if (selected) setOpeningsOfWalls(selection, area);
          else setToolInputs({ openings: area ?? 0 });
        }}
      />
    </Option>
  );
}

const slopeForms = [
  { value: "percent", label: "Percent" },
  { value: "degrees", label: "Degrees" },
  { value: "ratio", label: "Ratio 1:n" },
] as const;

export function SlopeFields() {
  const ownUnit = useInputUnit();
  const rise = useMeasureStore((state) => sizeIn(state, "slopeRise", ownUnit));
  // The form belongs to the tool's inputs alone. Choosing another one goes to setToolInputs even
  // while a slope is selected, unlike the rise.
  const form = useMeasureStore((state) => state.slopeAs);
  const selected = useSelectedSlope();
  return (
    <>
      <Option label="Rise">
        <CheckedField
          label="Rise"
          help="Rise over the run drawn (negative for a fall)"
          value={String(roundTo(selected?.rise ?? rise, 4))}
          unit={selected?.unit ?? ownUnit}
          read={parseRise}
          onTake={(value) => {
            if (value === null) return;
            // As with heights and depths, the rise is kept for new slopes only when it was typed
            // in the input unit. The selected slope gets it in either case.
            if (!selected || selected.unit === ownUnit) setToolInputs({ slopeRise: value });
            if (selected) setSlopeRise(selected.id, value);
          }}
        />
      </Option>
      <Option label="As">
        <span title="How the slope is shown">
          <Choice<MeasureState["slopeAs"]>
            label="Slope as"
            value={form}
            choices={slopeForms}
            onChange={(slopeAs) => setToolInputs({ slopeAs })}
          />
        </span>
      </Option>
    </>
  );
}

/** In points of paper: a wider gap would let a fill run out of most rooms. */
const MAX_GAP = 20;

/**
 * `size` is how many points of paper one unit covers: typed values are multiplied by it and stored
 * gaps divided by it.
 */
export interface GapUnit {
  readonly name: "pt" | "ft" | "m";
  /** In points of paper. */
  readonly size: number;
}

/** Gaps are typed as they are on site where the page has a scale. */
export function gapUnitOf(scale: DrawingScale | undefined): GapUnit {
  // Without a usable scale there is no length on site, so gaps are typed in points, and the size
  // of 1 leaves them unchanged.
  if (!scale || !isValidDrawingScale(scale)) return { name: "pt", size: 1 };
  const name = isImperialUnit(scale.worldUnit) ? "ft" : "m";
  // Metres in the unit over metres that one point stands for. At 1:100 a point is about 0.0353 m
  // on site, so 1 m is 1 / 0.0353, about 28.35 points. A scale in mm also gives "m", as only the
  // imperial or metric side of its unit counts.
  return { name, size: metresPerUnit[name] / metresPerPoint(scale) };
}

export function readGap(text: string, unit: GapUnit) {
  const typed = withoutThousands(text);
  // Empty text is 0, which turns the gap off. The pattern lets through plain decimals only,
  // because Number would also take "1e3" or "0x10". Text that doesn't match becomes -1 and so
  // shares the refusal of negative numbers.
  const value = typed === "" ? 0 : /^[+-]?(?:\d+\.?\d*|\.\d+)$/.test(typed) ? Number(typed) : -1;
  if (value < 0) return refuseNumber(text, "Enter a number, 0 or more");
  const gap = value * unit.size;
  // The limit applies to points of paper, after the conversion, and 20 itself is allowed. At
  // 1:100, 0.7 m is about 19.8 points and passes, while 0.75 m is about 21.3 and is refused.
  return gap > MAX_GAP ? refuse("That gap is too wide") : ({ ok: true, value: gap } as const);
}

export function GapField() {
  const gap = useMeasureStore((state) => state.fillGap);
  const page = useAppStore((state) => state.page);
  const scale = useAppStore(({ scales }) => scales[page]);
  // The stored gap stays in points when the page or scale changes, and only the number shown
  // changes: 9 points read 9 without a scale and 1 ft at 1/8 inch to the foot.
  const unit = gapUnitOf(scale);
  return (
    <Option label="Gap">
      <CheckedField
        label="Gap closed in a boundary"
        help="Gap closed in a boundary, such as a door opening, so a room still fills. 0 is off."
        value={gap > 0 ? String(roundTo(gap / unit.size, 3)) : "0"}
        unit={unit.name}
        read={(text) => readGap(text, unit)}
        onTake={(fillGap) => setToolInputs({ fillGap })}
      />
    </Option>
  );
}
