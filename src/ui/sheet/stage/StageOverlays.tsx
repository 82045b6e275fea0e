/*
 * Chooses the cards, popups and handles that float over the drawing. Both components get a list of
 * surfaces, but MeasureDetails passes it through useUntilReady so that its card can outlast a
 * change of drawing, while StageOverlays follows the current list at once. Both wrap their
 * children in EachGuarded.
 */
import { findSimilarStore } from "@app/search/symbols/dialog/findSimilarStore";
import type { FloatingSurface } from "@app/state/floatingSurfaces";
import { useUntilReady } from "@app/state/useOfDrawing";
import { useStore } from "@app/state/useStore";
import * as slots from "@app/ui/shell/frame/slots";
import { EachGuarded } from "@app/widgets/late-views/Guarded";
import { NoScaleNotes } from "./NoScaleNotes";
import { SelectionRotateHandle, SymbolRotateHandle } from "./rotateHandles";

interface SurfaceProps {
  readonly surfaces: readonly FloatingSurface[];
}

/** Stays while a drawing opens that is seen already. */
export function MeasureDetails({ surfaces }: SurfaceProps) {
  if (!useUntilReady(surfaces).includes("measure-details")) return null;
  return (
    <EachGuarded>
      <slots.FloatSlot id="measure-details">
        <slots.MeasureDetailsCard />
      </slots.FloatSlot>
    </EachGuarded>
  );
}

/** What else floats over the sheets of a drawing. */
export function StageOverlays({ surfaces }: SurfaceProps) {
  // Finding similar symbols has no surface of its own: it shows while its store says open,
  // provided that at least one surface is listed.
  const findsSimilar = useStore(findSimilarStore, (state) => state.open);
  return (
    <EachGuarded>
      <slots.MatchlineOverlay />
      {surfaces.includes("measure-prompt") && (
        <slots.FloatSlot id="measure-prompt">
          <slots.MeasurePrompt />
        </slots.FloatSlot>
      )}
      {surfaces.includes("markup-popup") && <slots.MarkupPopup />}
      {findsSimilar && surfaces.length > 0 && <slots.FindSimilar />}
      <slots.NoteHover />
      <NoScaleNotes />
      <SymbolRotateHandle />
      <SelectionRotateHandle />
    </EachGuarded>
  );
}
