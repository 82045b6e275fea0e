import "./contentBars.css";
import { pageEditStore } from "@app/commands/content/redaction-marks/pageEditStore";
import { useStore } from "@app/state/useStore";
import { createPortal } from "react-dom";
import { LinesBar } from "./LinesBar";
import { ObjectBar } from "./ObjectBar";
import { ParagraphEditor } from "./ParagraphEditor";
import { SnipBar } from "./SnipBar";

/** What floats beside the chosen content of a page, each made anew for another choice. */
export function ContentBars() {
  const selected = useStore(pageEditStore, (state) => state.selected);
  const path = useStore(pageEditStore, (state) => state.path);
  const editing = useStore(pageEditStore, (state) => state.editing);
  const snip = useStore(pageEditStore, (state) => state.snip);
  // What floats over the sheet stands in one layer, which the bars cut off.
  const layer = document.querySelector(".viewport-room");
  if (!layer) return null;
  return createPortal(
    <>
      {selected && <ObjectBar key={`object ${selected.page} ${selected.object.id}`} {...selected} />}
      {path && <LinesBar key={`lines ${path.page} ${path.object.id}`} {...path} />}
      {editing && <ParagraphEditor key={`text ${editing.opening}`} {...editing} />}
      {snip && <SnipBar {...snip} />}
    </>,
    layer,
  );
}
