/*
 * Draws the bar controls for measuring paths: an arc toggle, rises, joining across sheets, width
 * and depth, and a popup for the rises of one selected run. Most of them read the measure store
 * through a selector and write back with setToolInputs, so they hold what the tools use next. The
 * segments popup instead edits the run that is selected, by its id. Typed text goes first through
 * a `read` function, which gives a value or a refusal, and `onTake` then stores the value.
 */
import { parseWidthOrDepth, riseList, withoutThousands } from "@app/model/measuring/quantity-units/typedNumbers";
import { type Refusal, refuse } from "@app/model/refusal";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { useMeasureStore } from "@app/state/panel-stores/hooks";
import { sizeIn } from "@app/state/panel-stores/typedSizes";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { PopupButton } from "@app/widgets/popup/PopupButton";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { CheckedField } from "../CheckedField";
import { type SegmentRises, segmentRisesOf, setSegmentRises } from "../details/edits/takeoffInputs";
import { setToolInputs } from "../details/edits/toolInputs";
import { parseRise } from "../details/edits/typedInputs";
import { Option, Tick, type ToolOptionProps, useInputUnit } from "./optionParts";

export function ArcButton({ arcTip }: ToolOptionProps) {
  const isOn = useMeasureStore((state) => state.arcNext);
  return (
    <BarButton
      icon="arc"
      label="Next segment: arc"
      help={`${arcTip}. Click a point on the arc, then its end.`}
      word="Arc"
      pressed={isOn}
      onClick={() => setToolInputs({ arcNext: !isOn })}
    />
  );
}

export function RisesField() {
  const unit = useInputUnit();
  // The rise is kept as text and not as a number, because it may hold a whole list such as "0.5,
  // 1, -0.5".
  const rise = useMeasureStore((state) => sizeIn(state, "rise", unit));
  return (
    <Option label="Rise">
      <CheckedField
        label="Rise or drop per segment"
        help="Rise (+) or drop (-) of each segment: one number for all, or a list in the order drawn, such as 0.5, 1, -0.5"
        value={rise}
        unit={unit}
        read={readRises}
        onTake={(value) => setToolInputs({ rise: value })}
      />
    </Option>
  );
}

/** Those who put a comma before decimals mean "0,5" as one rise, and would get two. */
function readRises(text: string): { readonly ok: true; readonly value: string } | Refusal {
  // riseList only checks the text here; its result is dropped and the trimmed text itself is
  // stored.
  const typed = text.trim();
  // Matches just one comma between digits with no space and no point, so "0,5" is refused while
  // "0.5,1", "0, 5" and "1,-2" go on to riseList as lists.
  if (/^[+-]?\d+,\d+$/.test(typed)) return refuse("Decimals take a point");
  return riseList(typed) ? { ok: true, value: typed } : refuse("Enter numbers");
}

export function JoinRunTick() {
  const isOn = useMeasureStore((state) => state.joinRun);
  return (
    <Tick
      label="Join across sheets"
      help="Each new part drawn on another sheet continues one run, counted once"
      value={isOn}
      onChange={(joinRun) => {
        // The setting is stored first. Ticking ends nothing; unticking also ends the run that the
        // engine in front has open, since the stored setting alone doesn't close it.
        setToolInputs({ joinRun });
        if (!joinRun) engineInFront().endRun();
      }}
    />
  );
}

/** A width and a depth make a volume of each new length. */
export function ThicknessFields() {
  const hasVolume = useMeasureStore((state) => state.labelVolume);
  return (
    <>
      <ThicknessField side="lengthWidth" label="Width" other="depth" />
      <ThicknessField side="lengthDepth" label="Depth" other="width" />
      <Tick
        label="Volume in label"
        help="The drawn label also says the volume (length x width x depth)"
        value={hasVolume}
        onChange={(labelVolume) => setToolInputs({ labelVolume })}
      />
    </>
  );
}

/**
 * `side` is both the key read from the measure store and the key written back, so it has to be a
 * name that setToolInputs knows. `label` and `other` only go into the texts shown.
 */
interface ThicknessFieldProps {
  readonly side: "lengthWidth" | "lengthDepth";
  readonly label: string;
  readonly other: string;
}

function ThicknessField({ side, label, other }: ThicknessFieldProps) {
  const unit = useInputUnit();
  const value = useMeasureStore((state) => sizeIn(state, side, unit));
  // A value with five or more decimals is shown rounded to 4, so 0.333333 reads 0.3333. Anything
  // shorter is shown as it stands, which keeps "2.50" from turning into 2.5. Thousands separators
  // are taken out before rounding, as Number would give NaN for them.
  const hasManyPlaces = /\.\d{5}/.test(value);
  return (
    <Option label={label}>
      <CheckedField
        explains
        label={`${label} of new lengths`}
        help={`${label} of new lengths: with a ${other}, length x width x depth is a volume`}
        value={hasManyPlaces ? String(roundTo(Number(withoutThousands(value)), 4)) : value}
        unit={unit}
        read={(text) => {
          // The parsed number only decides whether the text is accepted. What is stored is the
          // trimmed text, and a refusal is handed on unchanged.
          const typed = parseWidthOrDepth(text);
          return typed.ok ? { ok: true, value: text.trim() } : typed;
        }}
        onTake={(text) => setToolInputs({ [side]: text })}
      />
    </Option>
  );
}

/** The rise of each segment of the one selected run. */
export function SegmentsButton() {
  // Gives undefined for an empty selection as well as for several markups, so the button shows for
  // exactly one.
  const id = useAppStore(({ selection }) => (selection.length === 1 ? selection[0] : undefined));
  // The rises change with the run's row.
  useAppStore(({ markups }) => markups);
  // This reads the rises during render without subscribing to them; the subscription to `markups`
  // above is what brings a new render after an edit. The early return has to stay below all the
  // hooks, because React needs the same hooks on every render.
  const run = id === undefined ? null : segmentRisesOf(id);
  if (id === undefined || !run) return null;
  return (
    <PopupButton popup="segment-rises" label="Rise of each segment" face="Segments" className="segment-rises">
      <SegmentFields id={id} run={run} />
    </PopupButton>
  );
}

function SegmentFields({ id, run }: { readonly id: string; readonly run: SegmentRises }) {
  // `rises` can be shorter than the number of segments; then only the first ones get a field and a
  // line below tells how many there are. Each edit sends the whole list with one place replaced:
  // typing 2 in the second field of [0.5, 1, 0] sends [0.5, 2, 0]. `with` makes a new array, so
  // the list in `run` is not altered. A field left empty counts as 0.
  const { rises, unit, segments } = run;
  return (
    <>
      {rises.map((rise, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a segment is known by its place
        <Option key={place} label={String(place + 1)}>
          <CheckedField
            label={`Rise of segment ${place + 1} (${unit})`}
            value={String(roundTo(rise, 4))}
            unit={unit}
            read={(text) => (text.trim() === "" ? { ok: true, value: 0 } : parseRise(text))}
            onTake={(value) => setSegmentRises(id, rises.with(place, value ?? 0))}
          />
        </Option>
      ))}
      {segments > rises.length && (
        <p className="quiet">
          First {rises.length} of {segments}
        </p>
      )}
    </>
  );
}
