/*
 * Draws the chips that float over an open drawing, and the rectangle of a marquee drag. The outer
 * component lets the chips mount only for a ready document outside presentation, so their
 * subscriptions exist only then. Everything shown comes from the stores, and clicks go back the
 * same way: a pill names the dialog to open, while the marquee chip ends its mode through
 * `setMarquee`. The dragged box depends on none of this and follows `marqueeBox` alone.
 */
import { useFieldScripts } from "@app/forms/fieldScripts";
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { Icon } from "@app/widgets/Icon";
import { Pill } from "@app/widgets/status";
import { useSurroundings } from "../../shell/prompts/promptPlaces";
import { setMarquee } from "../pointer-input/marqueeZoom";

/** What is going on in the view, and what the drawing carries beside its sheets. */
export function ViewChips() {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const isPresenting = useViewerStore(({ presentation }) => presentation);
  return isReady && !isPresenting ? <Chips /> : null;
}

/**
 * Called while rendering, it returns the click handler; the store is written only when that
 * handler runs.
 */
const open = (dialog: string) => () => viewerStore.set({ dialog });

/** Between the chips and the page bar. */
const GAP = 12;

function Chips() {
  const isMarquee = useViewerStore(({ marquee }) => marquee);
  const { scripts: ofDrawing, files, clips } = useViewerStore(({ media }) => media);
  // Two scripts of the drawing and one of its fields make a count of 3 in a single pill.
  const scripts = [...ofDrawing, ...useFieldScripts()];
  const isPartlyShown = useViewerStore((state) => state.isPartlyShown);
  const { bar, window } = useSurroundings();
  // This return must stay below the hooks, because React needs them in the same order on each
  // render. Without a bar there is nothing to measure from, and with no chip to show the empty
  // container is left out too.
  if (!bar || !(isMarquee || isPartlyShown || scripts.length > 0 || files.length > 0 || clips.length > 0)) return null;
  // `bottom` is counted up from the lower edge: with a window 800 high and the bar's top at 740 it
  // is 800 - 740 + 12 = 72, which leaves the gap of 12 above the bar.
  return (
    <div className="view-chips" style={{ left: bar.x + GAP, bottom: window.height - bar.y + GAP }}>
      {isMarquee && (
        <button
          type="button"
          className="chip"
          aria-pressed="true"
          title="Drag a box to zoom to it. Click to zoom in, Ctrl+click to zoom out. Esc ends."
          onClick={() => setMarquee(false)}
        >
          <Icon name="marqueeZoom" size={14} />
          Marquee zoom
          <Icon name="close" size={12} />
        </button>
      )}
      {isPartlyShown && (
        <Pill
          tone="rejected"
          text="Parts can't be shown"
          help="What is missing on these sheets is damaged, or would take more memory than there is"
        />
      )}
      {scripts.length > 0 && (
        <Pill
          text={`${countText(scripts.length, "script")} not run`}
          help="Scripts in this PDF are never run"
          onClick={open("scripts")}
        />
      )}
      {files.length > 0 && <Pill text={countText(files.length, "file")} onClick={open("files")} />}
      {clips.length > 0 && (
        <Pill
          text={countText(clips.length, "media clip")}
          help="Video, 3D and other rich media in this PDF"
          onClick={open("clips")}
        />
      )}
    </div>
  );
}

/** The box that is being dragged to zoom to. */
export function MarqueeBox() {
  const box = useViewerStore(({ marqueeBox }) => marqueeBox);
  if (!box) return null;
  const { x, y, width, height } = box;
  return <div className="marquee-box" style={{ left: x, top: y, width, height }} aria-hidden="true" />;
}
