/*
 * Shows the PDF's own layers as an indented list, with an eye and two move buttons in each row,
 * and offers import, merge, flatten and the named configurations. The layers come from the app
 * store and are turned into rows that already say what is visible, locked or switched together, so
 * a row works nothing out from its neighbours. Changes go out through commands, and the list is
 * drawn again when the store's layers change. While a page command is running or the pages are
 * locked, everything but the eyes is disabled.
 */
import { setPdfLayerVisibility } from "@app/commands/markup-and-view/layers";
import {
  applyDrawingLayerConfig,
  flattenDrawingLayers,
  moveDrawingLayer,
  readDrawingLayerConfigs,
} from "@app/commands/pages/drawingLayers";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { classNames } from "@app/widgets/classNames";
import { openListByKey } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Icon } from "@app/widgets/Icon";
import type { MenuItem } from "@app/widgets/menu/Menu";
import { MenuButton } from "@app/widgets/menu/MenuButton";
import { Section } from "@app/widgets/Panel";
import type { LayerConfiguration } from "@quorvel/editing/pages/layers/layerConfigs";
import { useEffect, useMemo, useState } from "react";
import { ImportAsLayerDialog } from "./ImportAsLayerDialog";
import { type ShownLayer, shownLayers } from "./layerTree";
import { MergeLayersDialog } from "./MergeLayersDialog";

/**
 * Pixels for each level of depth, added to the usual gap: a layer at depth 2 starts 28 pixels
 * further in than one at depth 0.
 */
const INDENT = 14;

/** The layers that the PDF itself has. */
export function DrawingLayersSection() {
  const layers = useAppStore((state) => state.pdfLayers);
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const isLocked = usePagePanelStore(({ pagesLocked }) => pagesLocked !== null);
  // One value for both dialogs, so they can't be open together. Flattening needs no dialog and
  // starts straight from the menu.
  const [dialog, setDialog] = useState<"import" | "merge" | null>(null);
  // Building the rows walks up the parents of the layers, so it is done again just when the list
  // of layers changes, not when a dialog opens.
  const rows = useMemo(() => shownLayers(layers), [layers]);
  const isOff = isBusy || isLocked;
  // Merging needs a layer to merge into and another to merge, so it takes two that are no groups:
  // one group holding one layer isn't enough. Flattening is open as soon as there is an entry of
  // either kind.
  const items: readonly MenuItem<"import" | "merge" | "flatten">[] = [
    { id: "import", label: "Import as layer..." },
    { id: "merge", label: "Merge layers...", disabled: layers.filter(({ group }) => !group).length < 2 },
    { id: "flatten", label: "Flatten layers", disabled: layers.length === 0 },
  ];
  const close = () => setDialog(null);
  return (
    <Section
      title="Drawing layers"
      actions={
        <MenuButton
          small
          icon="more"
          label="Layer options"
          disabled={isOff}
          rows={items}
          onPick={(id) => (id === "flatten" ? void flattenDrawingLayers() : setDialog(id))}
        />
      }
    >
      <Configurations isOff={isOff} />
      {rows.length === 0 && <p className="quiet note">This drawing has no layers of its own.</p>}
      <ul>
        {rows.map((row) => (
          <DrawingLayer key={row.layer.id} {...row} isOff={isOff} />
        ))}
      </ul>
      {dialog === "import" && <ImportAsLayerDialog onClose={close} />}
      {dialog === "merge" && <MergeLayersDialog onClose={close} />}
    </Section>
  );
}

interface DrawingLayerProps extends ShownLayer {
  /**
   * It holds back the move buttons but not the eye, which depends on the layer alone.
   */
  readonly isOff: boolean;
}

function DrawingLayer(props: DrawingLayerProps) {
  const { layer, isVisible, isLocked, isHiddenAbove, switched, isFirst, isLast, isOff } = props;
  const { id, name } = layer;
  // A locked layer has a disabled eye, so its label tells the state instead of an action.
  const eyeLabel = isLocked ? `${name} is locked` : `${isVisible ? "Hide" : "Show"} ${name}`;
  return (
    <li className="layer" style={{ paddingLeft: `calc(var(--gap) + ${INDENT * (layer.depth ?? 0)}px)` }}>
      <BarButton
        small
        icon={isVisible ? "eye" : "eyeOff"}
        label={eyeLabel}
        help={isLocked ? "Locked layer" : eyeLabel}
        disabled={isLocked || isHiddenAbove || switched.length === 0}
        onClick={() => {
          // The layers all take the opposite of what the row shows, not of their own state. A
          // group with one visible and one hidden layer counts as hidden, so the first click shows
          // both and the next hides both.
          for (const leaf of switched) setPdfLayerVisibility(leaf, !isVisible);
        }}
      />
      <span className={classNames("cut fill", (!isVisible || isHiddenAbove) && "quiet")} title={name}>
        {name}
      </span>
      {isLocked && <Icon name="lock" size={12} />}
      <span className="acts">
        <BarButton
          small
          icon="up"
          label={`Move ${name} up`}
          disabled={isOff || isFirst}
          onClick={() => void moveDrawingLayer(id, -1)}
        />
        <BarButton
          small
          icon="down"
          label={`Move ${name} down`}
          disabled={isOff || isLast}
          onClick={() => void moveDrawingLayer(id, 1)}
        />
      </span>
    </li>
  );
}

/** Sets of layers that the drawing's makers named. */
function Configurations({ isOff }: { readonly isOff: boolean }) {
  const layers = useAppStore((state) => state.pdfLayers);
  // Empty until the first read is done, and the earlier sets stay in place while a later read is
  // under way.
  const [configs, setConfigs] = useState<readonly LayerConfiguration[]>([]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: they are read again whenever the layers change
  useEffect(() => {
    // Reads can finish out of order. The cleanup runs when the layers change or the section goes,
    // and from then on the older read's answer is dropped instead of replacing a newer one.
    let isCurrent = true;
    void readDrawingLayerConfigs().then((read) => isCurrent && setConfigs(read));
    return () => {
      isCurrent = false;
    };
  }, [layers]);
  // This has to come after the hooks, which must run in the same order on each render.
  if (configs.length === 0) return null;
  return (
    <div className="configurations">
      <Field label="Configuration">
        <select
          className="input"
          value=""
          disabled={isOff}
          onKeyDown={openListByKey}
          onChange={(event) => {
            // The select hands back a string, so the number is turned into one to compare.
            // "Choose..." has the value "" and matches no index, so picking it does nothing. The
            // select's own value is fixed at "", so it returns to "Choose..." after a pick and the
            // same configuration can be applied again.
            const config = configs.find(({ index }) => String(index) === event.target.value);
            if (config) void applyDrawingLayerConfig(config.index, config.name);
          }}
        >
          <option value="">Choose...</option>
          {configs.map(({ index, name, baseState }) => (
            <option key={index} value={index} disabled={baseState === "Unchanged"}>
              {name}
            </option>
          ))}
        </select>
      </Field>
    </div>
  );
}
