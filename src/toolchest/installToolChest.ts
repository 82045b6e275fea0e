/*
 * Connects saved tools to the running app: it sets the hooks, starts four followers and begins
 * making the default tool sets. Each follower returns a function that ends it, and the function
 * returned by installToolChest calls them all and clears the hooks.
 */
import { setSavedTools } from "@app/commands/tool-choice/savedTools";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { toolEventHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { chestHooks } from "./chestHooks";
import { chestLists, matchSetNames } from "./model/toolChest";
import { followOtherWindows } from "./otherWindows";
import { DrawingNumbers } from "./using-tools/drawingNumbers";
import { followPresses } from "./using-tools/pointerPress";
import { armSavedTool } from "./using-tools/takingTools";

/** Starts all that saved tools do while people draw. Gives the function that ends it. */
export function installToolChest(addLinkOver: NonNullable<typeof chestHooks.addLinkOver>): () => void {
  chestHooks.addLinkOver = addLinkOver;
  toolEventHooks.taken = armSavedTool;
  const offs = [followPresses(), followNumbers(), followSetNames(), followOtherWindows()];
  // Loaded apart and not waited for, so drawing can start before the sets are there, and a failure
  // is only logged.
  import("./defaults/startDefaultToolSets")
    .then(({ startDefaultToolSets }) => startDefaultToolSets())
    .catch((error) => console.error("The default tool sets could not be made:", error));
  return () => {
    for (const off of offs) off();
    toolEventHooks.taken = undefined;
    chestHooks.addLinkOver = undefined;
  };
}

function followNumbers(): () => void {
  // At most one is alive: show ends the old one before it makes the next, and show(null) just ends
  // it.
  let numbers: DrawingNumbers | null = null;
  const show = (drawing: Drawing | null) => {
    numbers?.end();
    numbers = drawing && new DrawingNumbers(drawing);
  };
  const off = onFrontChange(({ drawing }) => show(drawing));
  // A drawing may already be in front, and onFrontChange is there for later changes.
  show(frontDrawing());
  return () => {
    off();
    show(null);
  };
}

/** Tools come from files, too, which name their sets in their own way. */
function followSetNames(): () => void {
  let seen: unknown = null;
  const match = () => {
    const { savedTools } = appStore.get();
    // The store also reports changes of other things; the same list as last time needs no work.
    if (savedTools === seen) return;
    seen = savedTools;
    const { tools } = matchSetNames(chestLists());
    // Writing changes the store and so can call match again. That ends once matchSetNames hands
    // back the very list it was given.
    if (tools !== savedTools) setSavedTools(tools);
  };
  match();
  return appStore.subscribe(match);
}
