/*
 * Shows a short notice about tool sets with a button that dismisses it. It keeps no state itself:
 * the hook decides whether the notice shows, and the button calls markToolSetsHintDone.
 */
import { markToolSetsHintDone } from "@app/state/panel-stores";
import { useShowsToolSetsHint } from "@app/state/panel-stores/hooks";
import { Icon } from "@app/widgets/icon";

/** Tells of the tool sets until the person has read it. */
export function ToolSetsHint() {
  if (!useShowsToolSetsHint()) return null;
  return (
    <div className="notice tool-sets-hint" role="note">
      <Icon name="toolChest" />
      <p>Tool sets keep a tool with its style, subject, layer and columns - one click on any page.</p>
      <button type="button" className="btn link" aria-label="Dismiss the tool sets hint" onClick={markToolSetsHintDone}>
        Got it
      </button>
    </div>
  );
}
