import { controlsSymbols, symbolStrokes } from "@app/model/tool-registry/controlsSymbols";
import type { SavedToolShapeOperations } from "@app/state/engine-access/operations/savedToolShapes";
import { markupOnSheet } from "@quorvel/annotations/geometry/bounds/carryMarkup";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, MarkupData } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation, updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { BLACK, isTransparent, withAlpha } from "@quorvel/core/geometry/colour";
import type { Colour, Rect } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { rectCentre, rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import type { Adapter } from "../../engine/adapter";

type TagOperations = Pick<SavedToolShapeOperations, "addChestTag" | "setChestTagText" | "addChestSymbol">;

const { chestTag, chestSymbol, layer: LAYER } = MARKUP_DATA_KEYS;
/** Of the font size. */
const LETTER_WIDTH = 0.62;
const LINE_HEIGHT = 1.4;

/** Texts and symbols that saved tools put on the markups that they place. */
export function tagOperations(adapter: Adapter): TagOperations {
  const { state } = adapter;

  /** Where the person sees a markup, and what puts others onto its sheet that are laid out as they see it. */
  function asSeen({ page, rect }: Annotation) {
    const sheet = adapter.readerSpace(page + 1)!;
    return { rect: transformRect(sheet.fromPage, rect), put: (markup: Annotation) => markupOnSheet(markup, sheet) };
  }

  /** The markup, if it can carry a tag. */
  function taggable(id: string): Annotation | null {
    const markup = state.doc?.mk?.store.get(id);
    if (!markup || markup.inReplyTo !== null) return null;
    return ["freetext", "text", "unknown"].includes(markup.type) ? null : markup;
  }

  function endStep(): void {
    if (!state.isOneHistoryStep) state.doc?.mk?.history.flush();
  }

  return {
    addChestTag(id, text, position = "centre") {
      const markup = text ? taggable(id) : null;
      const mk = state.doc?.mk;
      if (!markup || !mk) return null;
      const { rect, put } = asSeen(markup);
      const { box, size } = tagBox(rect, text, position);
      const tag = createAnnotation("freetext", {
        ...belonging(markup),
        box,
        rotation: 0,
        kind: "plain",
        callout: null,
        font: { family: "Helvetica", size, colour: visibleColour(markup) },
        align: "centre",
        verticalAlign: "middle",
        autoSize: "none",
        strokeWidth: 0,
        colour: withAlpha(BLACK, 0),
        contents: text,
        data: { [chestTag]: true, ...layerOf(markup) },
      });
      mk.store.add(put(tag), { source: "create" });
      endStep();
      return tag.id;
    },

    setChestTagText(ids, text) {
      const store = state.doc?.mk?.store;
      const markups = ids.flatMap((id) => store?.get(id) ?? []);
      const target =
        markups.find(({ type }) => type === "freetext") ??
        markups.find(({ inReplyTo }) => inReplyTo === null) ??
        markups.at(0);
      if (!store || !target) return null;
      const parentId = target.data[chestTag] === true ? target.inReplyTo : null;
      const parent = parentId === null ? undefined : store.get(parentId);
      const changed = [target, ...(parent ? [parent] : [])].filter(({ contents }) => contents !== text);
      if (changed.length > 0) {
        store.transaction(() => {
          for (const markup of changed) store.update(markup.id, (now) => updateAnnotation(now, { contents: text }));
        });
        endStep();
      }
      return target.id;
    },

    addChestSymbol(id, name) {
      const markup = taggable(id);
      const mk = state.doc?.mk;
      const symbol = controlsSymbols.find((known) => known === name);
      if (!markup || !mk || !symbol) return [];
      const { rect, put } = asSeen(markup);
      const strokes = symbolStrokes(symbol, rect).map((points) =>
        createAnnotation("polyline", {
          ...belonging(markup),
          points,
          startEnding: "None",
          endEnding: "None",
          colour: visibleColour(markup),
          strokeWidth: Math.max(0.5, markup.strokeWidth || 1),
          data: { [chestSymbol]: symbol, ...layerOf(markup) },
        }),
      );
      if (strokes.length === 0) return [];
      mk.store.add(strokes.map(put), { source: "create" });
      endStep();
      return strokes.map((stroke) => stroke.id);
    },
  };
}

/** Makes a new markup a part of another one. */
function belonging({ id, page, author }: Annotation) {
  return { page, author, inReplyTo: id, replyType: "group" } as const;
}

function layerOf({ data }: Annotation): MarkupData {
  return data[LAYER] === undefined ? {} : { [LAYER]: data[LAYER] };
}

function visibleColour({ colour }: Annotation): Colour {
  return isTransparent(colour) ? BLACK : withAlpha(colour, 1);
}

function tagBox(rect: Rect, text: string, position: "centre" | "below"): { readonly box: Rect; readonly size: number } {
  const [width, height, count] = [rectWidth(rect), rectHeight(rect), text.length];
  const size = clamp(Math.min(0.4 * height, (width / Math.max(1, count)) * 1.4), 6, 14);
  const boxWidth = Math.max(width, LETTER_WIDTH * size * count + 4);
  const isBelow = position === "below";
  const boxHeight = isBelow ? LINE_HEIGHT * size : Math.max(height, LINE_HEIGHT * size);
  const centre = rectCentre(rect);
  const y = isBelow ? rect.y1 - 1 - boxHeight / 2 : centre.y;
  const [halfWidth, halfHeight] = [boxWidth / 2, boxHeight / 2];
  const box = { x1: centre.x - halfWidth, y1: y - halfHeight, x2: centre.x + halfWidth, y2: y + halfHeight };
  return { box, size };
}
