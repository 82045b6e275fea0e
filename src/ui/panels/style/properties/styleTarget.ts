import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import type { AppState } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { Store } from "@app/state/store";
import { useSyncExternalStore } from "react";

/** These draw nothing that has a style. */
const STYLELESS_TOOLS: readonly ToolKind[] = ["select", "pan", "eraser", "calibrate"];
/** Between two clicks there is often nothing selected for a moment. */
const SETTLE_MS = 350;

function draws({ tool }: AppState): boolean {
  return !STYLELESS_TOOLS.includes(tool);
}

function hasTargetNow(): boolean {
  const state = appStore.get();
  return state.selection.length > 0 || draws(state);
}

/** Whether there is something to style: a selection, or a tool that draws. It follows them a little later. */
class StyleTarget extends Store<{ readonly isThere: boolean }> {
  #followers = 0;
  #stop = () => {};
  #settling: ReturnType<typeof setTimeout> | null = null;
  #isPressed = false;

  readonly isThere = (): boolean => this.get().isThere;

  /** Looks as long as somebody listens. */
  readonly follow = (listener: () => void): (() => void) => {
    if (this.#followers++ === 0) this.#start();
    const off = this.subscribe(listener);
    return () => {
      off();
      if (--this.#followers === 0) this.#stop();
    };
  };

  readonly settle = (): void => {
    if (this.#settling !== null) clearTimeout(this.#settling);
    this.#settling = null;
    const isThere = hasTargetNow();
    if (isThere !== this.isThere()) this.set({ isThere });
  };

  #start(): void {
    const look = () => this.#look();
    const press = () => {
      this.#isPressed = true;
    };
    const release = () => {
      this.#isPressed = false;
      this.#look();
    };
    const off = appStore.subscribe(look);
    window.addEventListener("pointerdown", press, true);
    window.addEventListener("pointerup", release, true);
    window.addEventListener("pointercancel", release, true);
    this.#stop = () => {
      off();
      window.removeEventListener("pointerdown", press, true);
      window.removeEventListener("pointerup", release, true);
      window.removeEventListener("pointercancel", release, true);
      if (this.#settling !== null) clearTimeout(this.#settling);
      this.#settling = null;
      this.#isPressed = false;
    };
    this.settle();
  }

  #look(): void {
    if (hasTargetNow() === this.isThere()) return;
    if (draws(appStore.get())) this.settle();
    else this.#settling ??= setTimeout(() => this.#settleUnlessPressed(), SETTLE_MS);
  }

  /** While the pointer is down, what is selected may still change. Its release looks again. */
  #settleUnlessPressed(): void {
    this.#settling = null;
    if (!this.#isPressed) this.settle();
  }
}

const target = new StyleTarget({ isThere: false });

/** Whether there is something to style, which is when the style panel shows. */
export function useStyleTarget(): boolean {
  return useSyncExternalStore(target.follow, target.isThere);
}

/** Tells who opened the panel why it doesn't show. False when it does. */
export function noteMissingTarget(): boolean {
  const isMissing = !hasTargetNow();
  if (isMissing) showToast("Pick a tool or select a markup.");
  return isMissing;
}

/** Looks at once, instead of after a moment. */
export const refreshStyleContext = target.settle;
