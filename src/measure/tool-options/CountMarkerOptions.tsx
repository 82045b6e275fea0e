/*
 * Draws the bar controls for the count tool and writes what is chosen to the measure store through
 * setCountStyle. Values flow one way: the style is read from the store, a control reports a
 * change, and the stored style comes back as new props. Each control sends just the fields it
 * changes. The colour is read from the app store instead, as it belongs to the general tool style.
 */
import { countShapes } from "@app/model/tool-registry/styleChoices";
import { FindSimilarButton } from "@app/search/symbols/dialog/FindSimilarButton";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useMeasureStore } from "@app/state/panel-stores/hooks";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Segments } from "@app/widgets/field/choices";
import { TypedField } from "@app/widgets/field/TypedField";
import { CountShapePreview, countShapeName } from "@app/widgets/style-previews/stylePreviews";
import type { CountShape } from "@quorvel/annotations/model/data-records/countStyle";
import { clamp } from "@quorvel/core/geometry/numbers";
import { setCountStyle } from "../details/edits/toolInputs";
import { CountSymbolFields } from "./CountSymbolFields";

const MAX_LABEL_LENGTH = 24;

/**
 * Presets, not limits: a stored size may lie between them. The clamp to 8 to 48 below affects what
 * is shown and does not write back.
 */
const sizes = [
  { value: 10, label: "S" },
  { value: 14, label: "M" },
  { value: 20, label: "L" },
] as const;

/** How the next count markers look, and what each of them stands for. */
export function CountMarkerOptions() {
  const style = useMeasureStore((state) => state.countStyle);
  const colour = useAppStore((state) => state.style.color);
  const { shape, size, label, numbered } = style;
  // CountSymbolFields reports null for a plain value and leaves out what was not edited. The two
  // must stay apart: `{ scale: null }` becomes `{ scale: undefined }`, which clears the factor,
  // whereas a missing key adds nothing to the change.
  return (
    <>
      <span className="marker-shapes" style={{ color: colour }}>
        <Segments<CountShape>
          label="Marker shape"
          value={shape}
          choices={countShapes.map((choice) => ({
            value: choice,
            label: countShapeName(choice),
            face: <CountShapePreview shape={choice} />,
          }))}
          onChange={(chosen) => setCountStyle({ shape: chosen })}
        />
      </span>
      <FindSimilarButton />
      <Segments<number>
        label="Marker size"
        value={clamp(size, 8, 48)}
        choices={sizes}
        onChange={(chosen) => setCountStyle({ size: chosen })}
      />
      <TypedField
        label="Marker label"
        title="Marker label"
        placeholder="Label"
        maxLength={MAX_LABEL_LENGTH}
        value={label}
        read={(text) => text.trim()}
        onCommit={(text) => setCountStyle({ label: text })}
      />
      <BarButton
        label="Number the markers"
        face="1 2 3"
        pressed={numbered}
        onClick={() => setCountStyle({ numbered: !numbered })}
      />
      <CountSymbolFields
        values={style}
        onChange={({ rotation, scale, lengthEach, areaEach, ...units }) =>
          setCountStyle({
            ...units,
            ...(rotation !== undefined && { rotation: rotation ?? undefined }),
            ...(scale !== undefined && { scale: scale ?? undefined }),
            ...(lengthEach !== undefined && { lengthEach: lengthEach ?? undefined }),
            ...(areaEach !== undefined && { areaEach: areaEach ?? undefined }),
          })
        }
      />
    </>
  );
}
