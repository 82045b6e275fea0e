/** The id of the panel that is open on each side. */
export interface SidePanels {
  readonly left: string | null;
  readonly right: string | null;
}

export type PanelSide = keyof SidePanels;

export interface SidePanelOptions {
  /** Closes the panel when it is open already. */
  readonly toggle?: boolean;
  /** The window has room for one side only. */
  readonly narrow?: boolean;
}

export function setSidePanel(
  panels: SidePanels,
  side: PanelSide,
  panel: string | null,
  { toggle = false, narrow = false }: SidePanelOptions = {},
): SidePanels {
  const shown = toggle && panels[side] === panel ? null : panel;
  const other = otherSide(side);
  const kept = narrow && shown !== null ? null : panels[other];
  return changed(panels, side === "left" ? { left: shown, right: kept } : { left: kept, right: shown });
}

/** On a narrow window only one side stays open. */
export function narrowSidePanels(panels: SidePanels, narrow: boolean, keep: PanelSide): SidePanels {
  if (!narrow || panels.left === null || panels.right === null) return panels;
  return { ...panels, [otherSide(keep)]: null };
}

function otherSide(side: PanelSide): PanelSide {
  return side === "left" ? "right" : "left";
}

function changed(before: SidePanels, after: SidePanels): SidePanels {
  return before.left === after.left && before.right === after.right ? before : after;
}

export interface OverlayState {
  readonly panels: SidePanels;
  readonly narrow: boolean;
}

/** Something that floats over the drawing. */
export interface OverlayRule<State extends OverlayState> {
  readonly id: string;
  when(state: State): boolean;
  /** Panels that take its place while they are open. */
  readonly yieldsTo?: readonly string[];
  readonly hideWhenNarrowWithPanel?: boolean;
}

export function visibleOverlays<State extends OverlayState>(
  overlays: readonly OverlayRule<State>[],
  state: State,
): string[] {
  const open = [state.panels.left, state.panels.right].filter((panel) => panel !== null);
  const isCrowded = state.narrow && open.length > 0;
  return overlays
    .filter((overlay) => overlay.when(state))
    .filter(({ yieldsTo }) => !yieldsTo?.some((panel) => open.includes(panel)))
    .filter(({ hideWhenNarrowWithPanel }) => !(hideWhenNarrowWithPanel && isCrowded))
    .map(({ id }) => id);
}
