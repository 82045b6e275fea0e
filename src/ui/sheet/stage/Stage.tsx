import "./stage.css";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import type { DocPhase } from "@app/state/app-store/appState";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { firstDrawing } from "@app/state/firstDrawing";
import { useStore } from "@app/state/useStore";
import { GeoReadout } from "@app/ui/shell/frame/slots";
import { drawingPlace } from "@app/widgets/view-aids/drawingPlace";
import { type Ref, useEffect } from "react";
import { installNoTextDragHint } from "../noTextHints";
import { OpeningScreen } from "./OpeningScreen";
import { PageNavigation } from "./PageNavigation";
import { MeasureDetails, StageOverlays } from "./StageOverlays";
import { useSurfaces } from "./surfaces";

const UNMOVED: FocusOptions = { preventScroll: true };

interface StageProps {
  /** The element that drawings are shown in. */
  readonly viewportRef: Ref<HTMLElement>;
}

/** The drawing with what floats over it and its page bar, or the screen on which people open one. */
export function Stage({ viewportRef }: StageProps) {
  const phase = useAppStore(({ doc }) => doc.phase);
  const isLocalPreview = useAppStore(({ doc }) => doc.localPreview === true);
  const look = useAppStore(({ tool }) => viewportLook(tool));
  const surfaces = useSurfaces();
  const isAwaited = useStore(firstDrawing, (state) => state.isAwaited);
  const bar = pageBarMode(isAwaited ? "loading" : phase, isLocalPreview, surfaces.includes("page-nav"));
  const isReady = phase === "ready";
  const showsSheets = isReady || phase === "preview";
  useEffect(() => (isReady ? installNoTextDragHint() : undefined), [isReady]);

  return (
    <main id="drawing" className="stage">
      <div className="viewport-room">
        <section
          ref={viewportRef}
          className="viewport"
          data-testid="viewport"
          data-look={look}
          aria-label="Drawing"
          aria-hidden={!showsSheets}
          // What scrolls in it takes the keys, and is the place where Tab stops.
          tabIndex={isReady ? -1 : undefined}
          onFocus={({ target, currentTarget }) => target === currentTarget && drawingPlace()?.input.focus(UNMOVED)}
        />
        <MeasureDetails surfaces={surfaces} />
        {isReady && <StageOverlays surfaces={surfaces} />}
        {!showsSheets && <OpeningScreen />}
      </div>
      {bar !== "none" && (
        <div className="page-bar" aria-hidden={bar === "place" || undefined}>
          <PageNavigation />
          <span className="position">{bar === "bar" && <GeoReadout />}</span>
        </div>
      )}
    </main>
  );
}

/** How the pointer looks over the sheet; the Select tool shows by itself what it would do. */
function viewportLook(tool: ToolKind): "pan" | "draw" | undefined {
  if (tool === "select") return undefined;
  return tool === "pan" ? "pan" : "draw";
}

/** "place" keeps the bar's room, so that the drawing doesn't move when it is ready. */
export function pageBarMode(
  phase: DocPhase,
  isLocalPreview: boolean,
  showsNavigation: boolean,
): "bar" | "place" | "none" {
  if ((phase === "ready" && showsNavigation) || (phase === "preview" && isLocalPreview)) return "bar";
  return phase === "loading" || phase === "preview" ? "place" : "none";
}
