import { withoutThousands } from "@app/model/measuring/quantity-units";
import { refuse } from "@app/model/refusal";
import { useAppStore } from "@app/state/app-store/useAppStore";
import type { MeasureState } from "@app/state/panel-stores";
import { Choice } from "@app/widgets/field";
import { roundTo } from "@quorvel/core/geometry";
import { type DrawingScale, isValidDrawingScale, metresPerPoint } from "@quorvel/measure/scales";
import { isImperialUnit, metresPerUnit } from "@quorvel/measure/units";
import { CheckedField } from "../CheckedField";
import {
  parseOpenings,
  parseRise,
  parseSize,
  setSlopeRise,
  setToolInputs,
  setWallOpenings,
  setWallOrVolumeSize,
  takeoffDetails,
} from "../details/edits";
import { userUnitOf } from "../userUnit";
import { Option, useInputUnit, useMeasureInput } from "./optionParts";

export function DepthField() {
  const depth = useMeasureInput((state) => state.depth);
  const selected = useSelectedDetails("volume");
  const ownUnit = useInputUnit();
  return (
    <Option label="Depth">
      <CheckedField
        label="Depth"
        help="Depth for new volumes"
        value={String(roundTo(selected?.size ?? depth, 4))}
        unit={selected?.unit ?? ownUnit}
        read={parseSize}
        onTake={(value) => {
          if (value === null) return;
          setToolInputs({ depth: value });
          if (selected) setWallOrVolumeSize(selected.id, value);
        }}
      />
    </Option>
  );
}

export function HeightField() {
  const height = useMeasureInput((state) => state.height);
  const selected = useSelectedDetails("wall");
  const ownUnit = useInputUnit();
  return (
    <Option label="Height">
      <CheckedField
        label="Height"
        help="Height for new wall areas"
        value={String(roundTo(selected?.size ?? height, 4))}
        unit={selected?.unit ?? ownUnit}
        read={parseSize}
        onTake={(value) => {
          if (value === null) return;
          setToolInputs({ height: value });
          if (selected) setWallOrVolumeSize(selected.id, value);
        }}
      />
    </Option>
  );
}

/** The one selected markup, when it is of this kind. */
function useSelectedDetails(kind: "wall" | "slope" | "volume") {
  const id = useAppStore(({ selection }) => (selection.length === 1 ? selection[0] : undefined));
  // Its values change with its row.
  useAppStore(({ markups }) => markups);
  const details = id === undefined ? null : takeoffDetails(id);
  return id !== undefined && details?.kind === kind ? { id, ...details } : null;
}

export function OpeningsField() {
  const stored = useMeasureInput((state) => state.openings);
  const selected = useSelectedDetails("wall");
  const ownUnit = useInputUnit();
  const unit = selected?.unit ?? ownUnit;
  const shown = selected ? (selected.openings ?? 0) : stored;
  return (
    <Option label="Openings">
      <CheckedField
        label="Openings"
        help={`Openings taken off new wall areas: width x height in ${unit}, several separated by commas`}
        placeholder="0.9x2.1"
        value={shown > 0 ? String(roundTo(shown, 2)) : ""}
        read={parseOpenings}
        onTake={(area) => {
          setToolInputs({ openings: area ?? 0 });
          if (selected) setWallOpenings(selected.id, area);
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
  const rise = useMeasureInput((state) => state.slopeRise);
  const form = useMeasureInput((state) => state.slopeAs);
  const selected = useSelectedDetails("slope");
  const ownUnit = useInputUnit();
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
            setToolInputs({ slopeRise: value });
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

/** In page units: a wider gap would let a fill run out of most rooms. */
const MAX_GAP = 20;

export interface GapUnit {
  readonly name: "pt" | "ft" | "m";
  /** In page units. */
  readonly size: number;
}

/** Gaps are typed as they are on site where the page has a scale. */
export function gapUnitOf(scale: DrawingScale | undefined, userUnit: number): GapUnit {
  if (!scale || !isValidDrawingScale(scale)) return { name: "pt", size: 1 };
  const name = isImperialUnit(scale.worldUnit) ? "ft" : "m";
  return { name, size: metresPerUnit[name] / (metresPerPoint(scale) * userUnit) };
}

export function readGap(text: string, unit: GapUnit) {
  const typed = withoutThousands(text);
  const value = typed === "" ? 0 : /^[+-]?(?:\d+\.?\d*|\.\d+)$/.test(typed) ? Number(typed) : -1;
  if (value < 0) return refuse("Enter a number, 0 or more");
  const gap = value * unit.size;
  return gap > MAX_GAP ? refuse("That gap is too wide") : ({ ok: true, value: gap } as const);
}

export function GapField() {
  const gap = useMeasureInput((state) => state.fillGap);
  const page = useAppStore((state) => state.page);
  const scale = useAppStore(({ scales }) => scales[page]);
  const unit = gapUnitOf(scale, userUnitOf(page));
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
