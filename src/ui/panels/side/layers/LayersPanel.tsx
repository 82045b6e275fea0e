/*
 * Puts the layers for markups above those of the PDF itself, with a form for a new markup layer at
 * the end. The markup rows are drawn from the app store and write back to it, either through
 * commands or by setting the current layer directly. Markups refer to their layer by name, so the
 * name serves as key, as count lookup and as the mark of the current one. The half typed name of a
 * new layer lives in a store of its own, outside the component.
 */
import "./layers.css";
import { addLayer, switchMarkupLayer } from "@app/commands/markup-and-view/layers";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { classNames } from "@app/widgets/classNames";
import { Form } from "@app/widgets/field/Form";
import { Section } from "@app/widgets/Panel";
import { useMemo } from "react";
import { DrawingLayersSection } from "./DrawingLayersSection";

/** The layers that markups lie on, and those of the drawing itself. */
export function LayersPanel() {
  // The drawing's own layers wait for a document that is ready, while the markup layers and the
  // form are there without one.
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  return (
    <div className="body layers">
      <MarkupLayersSection />
      {isReady && <DrawingLayersSection />}
      <NewLayer />
    </div>
  );
}

function MarkupLayersSection() {
  const layers = useAppStore((state) => state.layers);
  // The name of the current layer, which decides the radio button that is set. Two layers of one
  // name would both claim it.
  const current = useAppStore((state) => state.layer);
  const markups = useAppStore((state) => state.markups);
  // Counted in one pass over the markups and kept until they change, instead of going through them
  // again for every row.
  const counts = useMemo(() => {
    const byLayer = new Map<string, number>();
    // Markups on A, A and B give A 2 and B 1. A layer without markups gets no entry, so its row
    // falls back to 0.
    for (const { layer } of markups) byLayer.set(layer, (byLayer.get(layer) ?? 0) + 1);
    return byLayer;
  }, [markups]);
  return (
    <Section title="Markup layers">
      <ul>
        {layers.map((layer) => {
          // Visibility and lock are switched apart from each other: each button sends just the one
          // property that it turns over.
          const { name, visible, locked } = layer;
          return (
            <li key={name} className="layer">
              <BarButton
                small
                icon={visible ? "eye" : "eyeOff"}
                label={`${visible ? "Hide" : "Show"} ${name}`}
                onClick={() => switchMarkupLayer(layer, { visible: !visible })}
              />
              <BarButton
                small
                icon={locked ? "lock" : "unlock"}
                label={`${locked ? "Unlock" : "Lock"} ${name}`}
                onClick={() => switchMarkupLayer(layer, { locked: !locked })}
              />
              <label>
                <input
                  type="radio"
                  name="current-layer"
                  checked={name === current}
                  onChange={() => appStore.set({ layer: name })}
                />
                <span className={classNames("cut", !visible && "quiet")} title={name}>
                  {name}
                </span>
              </label>
              <span className="count">{counts.get(name) ?? 0}</span>
            </li>
          );
        })}
      </ul>
    </Section>
  );
}

/** It stays while another panel is shown. */
const newLayer = new Store({ name: "" });

function NewLayer() {
  // The field is fed from the module's store, so the typed text is still there when the panel is
  // mounted again.
  const { name } = useStore(newLayer, (state) => state);
  return (
    <Form
      className="new-layer"
      onSubmit={() => {
        // A name of nothing but blanks adds no layer and is left in the field.
        if (!name.trim()) return;
        addLayer(name);
        // Emptied after the layer is added, which also disables the button until the next name is
        // typed.
        newLayer.set({ name: "" });
      }}
    >
      <input
        className="input"
        aria-label="New layer"
        placeholder="HVAC"
        value={name}
        onChange={(event) => newLayer.set({ name: event.target.value })}
      />
      <Button submits disabled={!name.trim()}>
        Add
      </Button>
    </Form>
  );
}
