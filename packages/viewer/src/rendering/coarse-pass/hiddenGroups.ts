/*
 * Works out which layers are off and whether a piece of content belongs to them. The set of hidden
 * object numbers comes either from the file's own default configuration or from the renderer's
 * current settings. isHiddenContent then checks an OC value against that set: contentNode
 * translates PDF values into nodes, and optionalContentVisible decides on them. Null means that no
 * set could be made, and then nothing counts as hidden.
 */
import { type ContentNode, optionalContentVisible } from "@quorvel/annotations/pdf/optional-content/contentVisibility";
import { isNameValue, isRefValue, type PdfDict, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import type { ContentObjects } from "./pageStreams";

/** The object numbers of the layers that are off. */
export type HiddenGroups = ReadonlySet<number>;

/**
 * Caps each list of groups, so that a huge or broken file can't hold up the page.
 */
const MAX_GROUPS = 100_000;
const MAX_AUTOMATIC_STATES = 1000;

/** The layers that a file hides when it is opened on a screen; null for a file without layers. */
export function defaultHiddenGroups(objects: ContentObjects): HiddenGroups | null {
  const catalog = objects.dict(objects.trailer?.entries.get("Root"));
  const properties = objects.dict(catalog?.entries.get("OCProperties"));
  if (!properties) return null;
  const configuration = objects.dict(properties.entries.get("D"));
  // Keeps references only, since a layer is known by its object number; a missing or unreadable
  // list counts as empty.
  const groupsAt = (dict: PdfDict | undefined, key: string) =>
    (objects.array(dict?.entries.get(key)) ?? [])
      .slice(0, MAX_GROUPS)
      .filter(isRefValue)
      .map(({ num }) => num);
  const hidden = new Set(groupsAt(configuration, "OFF"));
  // With this base state each listed layer is off unless ON names it: OCGs 7, 8, 9 with ON 8 hide
  // 7 and 9.
  if (objects.name(configuration?.entries.get("BaseState")) === "OFF") {
    const shown = new Set(groupsAt(configuration, "ON"));
    for (const group of groupsAt(properties, "OCGs")) if (!shown.has(group)) hidden.add(group);
  }
  const automatic = objects.array(configuration?.entries.get("AS")) ?? [];
  // Comes after the lists because an automatic state overrides them, and a later state overrides
  // an earlier one. A layer without a wish of its own keeps what it had.
  for (const state of automatic.slice(0, MAX_AUTOMATIC_STATES).map((value) => objects.dict(value))) {
    const categories = objects.array(state?.entries.get("Category")) ?? [];
    const isForScreen = objects.name(state?.entries.get("Event")) === "View";
    if (!isForScreen || !categories.some((category) => objects.name(category) === "View")) continue;
    for (const group of groupsAt(state, "OCGs")) {
      const wish = viewState(objects, group);
      if (wish === "OFF") hidden.add(group);
      else if (wish === "ON") hidden.delete(group);
    }
  }
  return hidden;
}

/** What a layer asks for itself on a screen. It counts only where an automatic state lists the layer. */
function viewState(objects: ContentObjects, group: number): string | undefined {
  const usage = objects.dict(objects.dict({ kind: "ref", num: group, gen: 0 })?.entries.get("Usage"));
  return objects.name(objects.dict(usage?.entries.get("View"))?.entries.get("ViewState"));
}

/** The layers that are off now, from the renderer's layer settings; null when these can't be read. */
export function hiddenGroupsOf(
  settings: Iterable<readonly [id: string, group: { readonly visible: boolean }]> | null | undefined,
): HiddenGroups | null {
  if (!settings) return null;
  const hidden = new Set<number>();
  let read = 0;
  try {
    for (const [id, { visible }] of settings) {
      // Beyond the limit the layers read so far still count.
      if (++read > MAX_GROUPS) break;
      // Takes ids such as "12R", which gives 12; an id with anything after the R is passed over.
      const number = /^(\d+)R$/.exec(id)?.[1];
      if (!visible && number) hidden.add(Number(number));
    }
  } catch {
    return null;
  }
  return hidden;
}

/** Whether content with that `OC` value belongs to layers that are off. */
export function isHiddenContent(objects: ContentObjects, hidden: HiddenGroups | null, value?: PdfValue): boolean {
  // The usual case ends here, before any object is looked up.
  if (!hidden?.size || value === undefined) return false;
  const read = (node: PdfValue) => contentNode(objects, hidden, node);
  return !optionalContentVisible({ read, groupVisible: (group) => !hidden.has(group) }, value).visible;
}

function contentNode(objects: ContentObjects, hidden: HiddenGroups, value: PdfValue): ContentNode<PdfValue, number> {
  const number = isRefValue(value) ? value.num : null;
  // Asked before the object is resolved, so a hidden layer is recognised even if its own
  // dictionary is unreadable or has no type.
  if (number !== null && hidden.has(number)) return { kind: "group", id: number };
  const target = objects.resolve(value);
  if (isNameValue(target)) return { kind: "name", name: target.name };
  if (Array.isArray(target)) return { kind: "array", items: target };
  const dict = objects.dict(target);
  const type = objects.name(dict?.entries.get("Type"));
  // A layer written in place has no number to look up in the set, so it falls through to "other"
  // and can't be matched.
  if (type === "OCG" && number !== null) return { kind: "group", id: number };
  if (!dict || type !== "OCMD") return { kind: "other" };
  const groups = dict.entries.get("OCGs");
  // A single group is wrapped in a list, and a missing entry gives an empty one.
  return {
    kind: "membership",
    groups: objects.array(groups) ?? (groups === undefined ? [] : [groups]),
    policy: objects.name(dict.entries.get("P")),
    expression: dict.entries.get("VE"),
  };
}
