/** Changes of an outline as plain data. What can't be done gives the same list again. */
import type { OutlineItem, OutlinePlace } from "./outlineItem";

type Items = readonly OutlineItem[];

export function findOutline(items: Items, id: string): OutlinePlace | null {
  const find = (siblings: Items, parent: OutlineItem | null, depth: number): OutlinePlace | null => {
    for (const [index, item] of siblings.entries()) {
      const place = item.id === id ? { item, parent, index, depth } : find(item.children, item, depth + 1);
      if (place) return place;
    }
    return null;
  };
  return find(items, null, 0);
}

/** In reading order. With `onlyOpen` what is folded away is left out. */
export function flattenOutline(
  items: Items,
  onlyOpen = false,
): { readonly item: OutlineItem; readonly depth: number }[] {
  const rows: { item: OutlineItem; depth: number }[] = [];
  const visit = (siblings: Items, depth: number): void => {
    for (const item of siblings) {
      rows.push({ item, depth });
      if (item.open || !onlyOpen) visit(item.children, depth + 1);
    }
  };
  visit(items, 0);
  return rows;
}

/** Changes the list in which an item stands; `index` is its place there. */
function changeSiblings(items: Items, id: string, change: (siblings: Items, index: number) => Items): Items {
  const index = items.findIndex((item) => item.id === id);
  if (index >= 0) return change(items, index);
  for (const [place, item] of items.entries()) {
    const children = changeSiblings(item.children, id, change);
    if (children !== item.children) return items.with(place, { ...item, children });
  }
  return items;
}

export function updateOutlineItem(items: Items, id: string, patch: Partial<OutlineItem>): Items {
  return changeSiblings(items, id, (siblings, index) => siblings.with(index, { ...siblings[index], ...patch }));
}

export function removeOutlineItems(items: Items, ids: Iterable<string>): Items {
  const removed = new Set(ids);
  const without = (siblings: Items): Items => {
    const kept = siblings.filter(({ id }) => !removed.has(id));
    const changed = kept.map((item) => {
      const children = without(item.children);
      return children === item.children ? item : { ...item, children };
    });
    const isSame = changed.length === siblings.length && changed.every((item, index) => item === siblings[index]);
    return isSame ? siblings : changed;
  };
  return without(items);
}

/** Whether `inner` is the item `outer` or lies below it. */
export function isWithin(items: Items, outer: string, inner: string): boolean {
  const place = findOutline(items, outer);
  return place !== null && findOutline([place.item], inner) !== null;
}

/** Puts an item behind another one, or at the end. */
export function addOutlineItem(items: Items, item: OutlineItem, afterId?: string | null): Items {
  const placed = afterId
    ? changeSiblings(items, afterId, (siblings, index) => siblings.toSpliced(index + 1, 0, item))
    : items;
  return placed === items ? [...items, item] : placed;
}

export function moveOutlineItem(
  items: Items,
  id: string,
  targetId: string,
  where: "before" | "after" | "inside",
): Items {
  const item = findOutline(items, id)?.item;
  if (!item || !findOutline(items, targetId) || isWithin(items, id, targetId)) return items;
  return changeSiblings(removeOutlineItems(items, [id]), targetId, (siblings, index) => {
    const target = siblings[index];
    if (where !== "inside") return siblings.toSpliced(where === "before" ? index : index + 1, 0, item);
    return siblings.with(index, { ...target, open: true, children: [...target.children, item] });
  });
}

/** Moves an item past the sibling that stands `delta` places away. */
export function shiftOutlineItem(items: Items, id: string, delta: number): Items {
  return changeSiblings(items, id, (siblings, index) => {
    if (delta === 0 || !siblings[index + delta]) return siblings;
    return siblings.toSpliced(index, 1).toSpliced(index + delta, 0, siblings[index]);
  });
}

/** Makes an item the last one below the sibling before it. */
export function indentOutlineItem(items: Items, id: string): Items {
  return changeSiblings(items, id, (siblings, index) => {
    if (index === 0) return siblings;
    const above = siblings[index - 1];
    return siblings.toSpliced(index - 1, 2, { ...above, children: [...above.children, siblings[index]] });
  });
}

/** Puts an item behind the one it is below. */
export function outdentOutlineItem(items: Items, id: string): Items {
  const place = findOutline(items, id);
  return place?.parent ? moveOutlineItem(items, id, place.parent.id, "after") : items;
}

/** The outline after a change of the page sequence. A bookmark whose page is gone stays, without a destination. */
export function remapOutline(items: Items, oldToNew: readonly (number | null)[]): Items {
  return items.map((item) => {
    const page = item.dest && (oldToNew[item.dest.page] ?? null);
    const dest = item.dest && page !== null ? { ...item.dest, page } : null;
    return { ...item, dest, children: remapOutline(item.children, oldToNew) };
  });
}
