import type { HiddenGroups } from "../../rendering/coarse-pass/hiddenGroups";
import type { CullBox } from "../../rendering/planning/culling";
import type { RenderRequest } from "../../rendering/planning/renderRequest";
import { LINE_OPERATION, OPERATION } from "../renderer/operations";
import type { OperationBoxes, RendererPage } from "../renderer/rendererLibrary";

interface Recording {
  readonly page: RendererPage;
  readonly kind: string;
  readonly boxes: OperationBoxes;
}

/** The boxes of half a million operations take 2 MB. */
const MAX_RECORDINGS = 8;

/**
 * What each operation of a page painted when the whole page was drawn, so that a part of it can be drawn without the
 * others. The oldest recordings go first.
 */
export class RecordedBoxes {
  readonly #recordings: Recording[] = [];

  get(page: RendererPage, kind: string): OperationBoxes | null {
    return this.#recordings.find((recording) => recording.page === page && recording.kind === kind)?.boxes ?? null;
  }

  add(recording: Recording): void {
    if (this.get(recording.page, recording.kind)) return; // two renders at once
    this.#recordings.push(recording);
    if (this.#recordings.length > MAX_RECORDINGS) this.#recordings.shift();
  }
}

/** Renders of one kind paint the same with each operation, and at the same place. */
export function boxKind({ rotation, includeAnnotations }: RenderRequest, hiddenGroups: HiddenGroups | null): string {
  return [rotation, includeAnnotations === true, ...(hiddenGroups ?? [])].join();
}

const BEGINNINGS: readonly number[] = [OPERATION.save, OPERATION.beginForm, OPERATION.beginGroup];
const ENDS: readonly number[] = [OPERATION.restore, OPERATION.endForm, OPERATION.endGroup];
const PICTURES: readonly number[] = [OPERATION.paintPicture, OPERATION.paintPictureRepeatedly];

/**
 * Has the setting of a colour reach as far as the pictures that are painted while it holds. The renderer takes it that a
 * picture has its own colours, but scans in one colour are drawn in the one that is set. `codes` are the operations.
 */
export function reachingPictures(boxes: OperationBoxes, codes: readonly number[]): OperationBoxes {
  if (!PICTURES.some((code) => codes.includes(code))) return boxes;
  const reaches = new Map<number, CullBox>();
  const reachTo = (colour: number, operation: number) => {
    if (boxes.isEmpty(operation)) return;
    const { minX, minY, maxX, maxY } = reaches.get(colour) ?? NOWHERE;
    reaches.set(colour, {
      minX: Math.min(minX, boxes.minX(operation)),
      minY: Math.min(minY, boxes.minY(operation)),
      maxX: Math.max(maxX, boxes.maxX(operation)),
      maxY: Math.max(maxY, boxes.maxY(operation)),
    });
  };
  const saved: (number | null)[] = [];
  let colour: number | null = null;
  for (const [operation, code] of codes.entries()) {
    if (code === LINE_OPERATION.setFillColour) colour = operation;
    else if (BEGINNINGS.includes(code)) saved.push(colour);
    else if (ENDS.includes(code)) colour = saved.pop() ?? null;
    else if (PICTURES.includes(code) && colour !== null) {
      if (!reaches.has(colour)) reachTo(colour, colour);
      reachTo(colour, operation);
    }
  }
  return {
    length: boxes.length,
    isEmpty: (operation) => !reaches.has(operation) && boxes.isEmpty(operation),
    minX: (operation) => reaches.get(operation)?.minX ?? boxes.minX(operation),
    minY: (operation) => reaches.get(operation)?.minY ?? boxes.minY(operation),
    maxX: (operation) => reaches.get(operation)?.maxX ?? boxes.maxX(operation),
    maxY: (operation) => reaches.get(operation)?.maxY ?? boxes.maxY(operation),
  };
}

const { POSITIVE_INFINITY: FAR } = Number;
const NOWHERE: CullBox = { minX: FAR, minY: FAR, maxX: -FAR, maxY: -FAR };
