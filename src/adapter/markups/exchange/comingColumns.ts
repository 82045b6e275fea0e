/*
 * Joins the column definitions that come with markups to the drawing's current ones, then rewrites
 * the markups' column values by the id map from that join. Definitions and values go back
 * together, since either alone would no longer match the other.
 */
import { cleanColumnValues, readColumnStoreText, writeColumnStoreText } from "@app/model/columns/columnStore";
import { byOwnId, joinColumnStores } from "@app/model/columns/joinColumns";
import { currentColumnDefs } from "@app/state/panel-stores/columnDefs";
import { columnValuesKey } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { makeElement, type XmlElement } from "@quorvel/core/xml/guardedXml";
import { COLUMNS, plainText } from "./drawingElements";

interface Coming {
  readonly markups: readonly Annotation[];
  readonly elements: readonly XmlElement[];
}

/** Somebody's markups bring their columns along: those come beside the drawing's own, whose values would be lost. */
export function besideOwnColumns({ markups, elements }: Coming): Coming {
  const text = elements.find(({ name }) => name === COLUMNS);
  const others = elements.filter((element) => element !== text);
  const theirs = text && readColumnStoreText(plainText(text));
  // With no columns element, or one that can't be read, the markups pass unchanged and that
  // element is left out.
  if (!theirs) return { markups, elements: others };
  const { store, ownIds } = joinColumnStores(currentColumnDefs(), theirs);
  const joined = writeColumnStoreText(store);
  return {
    markups: ownIds.size === 0 ? markups : markups.map((markup) => withOwnIds(markup, ownIds)),
    elements: joined ? [...others, makeElement(COLUMNS, [], [joined])] : others,
  };
}

function withOwnIds(markup: Annotation, ownIds: ReadonlyMap<string, string>): Annotation {
  // Markups without usable values are passed on as they are; the others are copied, so the
  // incoming objects stay untouched.
  const values = cleanColumnValues(markup.data[columnValuesKey]);
  return values ? { ...markup, data: { ...markup.data, [columnValuesKey]: byOwnId(values, ownIds) } } : markup;
}
