import { FirstClaim } from "../../rendering/planning/firstClaim";
import type { OperatorListTransfer } from "../../rendering/recycling/operatorListTransfer";
import type { RendererRecycler } from "../../rendering/recycling/rendererRecycler";
import { RenderStats } from "../../rendering/recycling/renderStats";
import type { RendererPage } from "../renderer/rendererLibrary";
import { GivenLists } from "./givenLists";
import { HeavyTurns } from "./heavyTurns";
import { ImageAreas } from "./imageAreas";
import type { PictureAhead } from "./pictureAhead";
import { RecordedBoxes } from "./recordedBoxes";

/** What an open drawing remembers of its renders. Pages are known by the renderer's objects, which edits don't move. */
export class RenderState {
  readonly stats = new RenderStats();
  /** The first picture is drawn on the page's thread, which is ready sooner than the renderer worker. */
  readonly firstClaim = new FirstClaim();
  readonly boxes = new RecordedBoxes();
  readonly imageAreas = new ImageAreas();
  readonly heavyTurns = new HeavyTurns();
  readonly givenLists = new GivenLists();
  /** By page, when the picture is drawn that the user wants to see sharp. */
  readonly pagePictures = new Map<number, Promise<unknown>>();
  readonly triedCoarsely = new WeakSet<RendererPage>();
  /** Whether the file has more for the page than can be read. */
  readonly isDamaged = new WeakMap<RendererPage, Promise<boolean>>();
  /** Whether the page is drawn with faces that stand in for its CJK fonts. */
  readonly usesCjkFaces = new WeakMap<RendererPage, Promise<boolean>>();
  readonly annotationsUseCjkFaces = new WeakMap<RendererPage, Promise<boolean>>();
  /** Until a page's picture is asked for. */
  ahead: PictureAhead | null = null;
  recycler: RendererRecycler | null = null;
  transfer: OperatorListTransfer | null = null;
}
