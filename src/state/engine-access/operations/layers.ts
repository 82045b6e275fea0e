import type { MarkupLayer } from "../../app-store/appState";

/** Which markups are shown and can be worked on: by markup layer, by layer of the PDF, and by filter. */
export interface LayerOperations {
  /** The markup layers. */
  setLayers(layers: readonly MarkupLayer[]): void;
  /** Hides exactly these markups, whatever their layers say. */
  setHiddenMarkups(ids: ReadonlySet<string>): void;
  setPdfLayerVisible(id: string, isVisible: boolean): void;
  /** The next time the drawing is shown, its layers are as its file says, whatever was switched before. */
  forgetSwitchedLayers(): void;
  /** Whether somebody switched on layers that are hidden when the file opens. */
  showsHiddenLayers(): boolean;
  /** The markups that layers of the PDF hide. */
  layerHiddenMarkups(): ReadonlySet<string>;
  /** Nothing hides the markup. */
  drawnOnSheet(id: string): boolean;
}
