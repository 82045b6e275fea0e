/*
 * Asks for the name and scale of a box drawn on a page, and adds it as a viewport. The draft lives
 * in the measure store as `pendingViewport` and comes in as props; each edit writes a new draft
 * there, so the form has no state of its own. Adding or cancelling sets the draft to null.
 */
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { scaleChoices } from "@app/model/measuring/quantity-units/scaleRatios";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useMeasureStore } from "@app/state/panel-stores/hooks";
import { measureStore, type PendingViewport } from "@app/state/panel-stores/measureStore";
import { Button } from "@app/widgets/button/Button";
import { CardHead } from "@app/widgets/Card";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Form } from "@app/widgets/field/Form";
import { useEscape } from "@app/widgets/popup/escape";
import { FloatGrip } from "../floating/FloatSlot";
import { offerRescale } from "../scale/rescaleOffer";
import { addViewport } from "../scale/viewports";
import { plainLabel } from "./checkReadings";

const MAX_NAME = 60;

function dropViewport(): void {
  measureStore.set({ pendingViewport: null });
}

/** Names the box that was drawn for a part of the sheet, and gives it a scale of its own. */
export function ViewportForm(pending: PendingViewport) {
  const { page, box, name = "" } = pending;
  const scales = useAppStore((state) => state.scales);
  // Only numbers the placeholder: with two viewports on the page it reads "Viewport 3". The name
  // itself stays empty.
  const onPage = useMeasureStore(({ viewports }) => viewports.filter((viewport) => viewport.page === page).length);
  const { used, presets } = scaleChoices(scales[page], Object.values(scales));
  const choices = [...used, ...presets];
  // Until one is picked, the first scale in use is preselected, or else the first preset.
  const { scaleLabel: label = choices[0]?.label ?? "" } = pending;
  // Spreads the whole draft first, so that changing the name keeps the box and the scale.
  const change = (changes: Partial<PendingViewport>) =>
    measureStore.set({ pendingViewport: { ...pending, ...changes } });
  // Found by its label; a label that isn't among the choices gives `undefined`, which disables
  // Add.
  const scale = choices.find((choice) => choice.label === label);
  useEscape(true, dropViewport);
  return (
    <Form
      aria-label="New viewport"
      onSubmit={() => {
        // When `addViewport` returns a falsy result, the draft and the form stay as they are.
        if (!scale || !addViewport(page, box, scale, name)) return;
        // The draft goes before the offer is made, because `MeasurePrompt` shows a pending
        // viewport ahead of a rescale offer.
        dropViewport();
        chooseTool("select");
        offerRescale([page], scale);
      }}
    >
      <CardHead icon="viewport" title="New viewport">
        <FloatGrip />
      </CardHead>
      <div className="fields">
        <Field label="Name">
          <input
            className="input"
            maxLength={MAX_NAME}
            placeholder={`Viewport ${onPage + 1}`}
            value={name}
            ref={takeFocus}
            onChange={(event) => change({ name: event.target.value })}
          />
        </Field>
        <Field label="Scale">
          <Choice
            label="Viewport scale"
            value={label}
            choices={choices.map((choice) => ({ value: choice.label, label: plainLabel(choice) }))}
            onChange={(scaleLabel) => change({ scaleLabel })}
          />
        </Field>
        <div className="answers">
          <Button onClick={dropViewport}>Cancel</Button>
          <Button submits kind="primary" disabled={!scale}>
            Add
          </Button>
        </div>
      </div>
    </Form>
  );
}

/**
 * Defined outside the component so that the ref stays the same: React then calls it on mounting
 * and unmounting only. An inline function would take the focus again at every render.
 */
function takeFocus(input: HTMLInputElement | null): void {
  input?.focus({ preventScroll: true });
}
