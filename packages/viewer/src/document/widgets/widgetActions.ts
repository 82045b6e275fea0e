import type { ActionRecord } from "@quorvel/pdf/files/page-readers/pdfActions";
import type { FieldFacts } from "@quorvel/pdf/files/page-readers/widgetFacts";
import type { AnnotationData, ObjectReference } from "../renderer/rendererLibrary";
import { fieldNames } from "./fieldNames";
import { placeOfRendererPage, type WidgetDocument } from "./widgetDocument";
import type { TriggerKey, WidgetAction, WidgetActionData, WidgetActions } from "./widgetRecords";

/** The renderer's names of the moments at which scripts run. */
const TRIGGERS: Readonly<Record<string, TriggerKey>> = {
  Keystroke: "K",
  Format: "F",
  Validate: "V",
  Calculate: "C",
  "Mouse Up": "U",
  "Mouse Down": "D",
  "Mouse Enter": "E",
  "Mouse Exit": "X",
  Focus: "Fo",
  Blur: "Bl",
  PageOpen: "PO",
  PageClose: "PC",
  PageVisible: "PV",
  PageInvisible: "PI",
};
const ACTIVATION = "Action";

/** The types of activation that the renderer reports in a form of its own. */
const REPORTED_BY_RENDERER: ReadonlySet<string> = new Set(["URI", "GoTo", "Named", "ResetForm", "JavaScript"]);

/** What a widget does, by trigger. What activates it comes last at mouse up. */
export async function widgetActions(
  document: WidgetDocument,
  widget: AnnotationData,
  facts: FieldFacts | null,
): Promise<WidgetActions> {
  const activation = await activationActions(document, widget, facts);
  const actions: Partial<Record<TriggerKey, WidgetAction[]>> = {};
  const add = (trigger: TriggerKey, added: readonly WidgetAction[]) => {
    if (added.length > 0) actions[trigger] = [...(actions[trigger] ?? []), ...added];
  };
  for (const [name, scripts] of (document.reportScripts && widget.actions) || []) {
    const added = scripts.map((JS) => ({ subtype: "JavaScript", data: { JS } }));
    if (name === ACTIVATION) activation.push(...added);
    else if (name in TRIGGERS) add(TRIGGERS[name], added);
  }
  for (const [trigger, records] of facts?.additional ?? []) {
    add(trigger as TriggerKey, await completed(document, records.filter(isNoScript)));
  }
  add("U", activation);
  return actions;
}

async function activationActions(
  document: WidgetDocument,
  widget: AnnotationData,
  facts: FieldFacts | null,
): Promise<WidgetAction[]> {
  const subtype = facts?.activationSubtype ?? null;
  const isKnown = subtype !== null && REPORTED_BY_RENDERER.has(subtype);
  // Without an activation, the renderer passes an additional action off as one.
  const isTrusted = !facts || (facts.hasActivation && (subtype === null || isKnown));
  const reported = isTrusted ? await reportedActions(document, widget) : [];
  const others = facts?.activation.slice(isKnown && subtype !== "JavaScript" ? 1 : 0) ?? [];
  return [...reported, ...(await completed(document, others.filter(isNoScript)))];
}

/** Scripts come from the renderer, which reads them wherever they may stand. */
function isNoScript({ subtype }: ActionRecord): boolean {
  return subtype !== "JavaScript";
}

async function reportedActions(document: WidgetDocument, widget: AnnotationData): Promise<WidgetAction[]> {
  const { url, newWindow = false, dest, action, resetForm } = widget;
  const actions: WidgetAction[] = [];
  if (url) actions.push({ subtype: "URI", data: { URI: url, newWindow } });
  if (dest) actions.push({ subtype: "GoTo", data: await goToData(document, dest) });
  if (action) actions.push({ subtype: "Named", data: { N: action } });
  const Fields = resetForm && (await resetFields(document, resetForm));
  if (Fields) actions.push({ subtype: "ResetForm", data: { Fields, Flags: resetForm.include ? 0 : 1 } });
  return actions;
}

/**
 * The names of the fields to reset. Null when one that is referred to can't be named: an empty list would reset all
 * fields, and a shorter one others than those meant.
 */
async function resetFields(
  document: WidgetDocument,
  { fields, refs = [] }: NonNullable<AnnotationData["resetForm"]>,
): Promise<string[] | null> {
  const names = refs.length > 0 ? await fieldNames(document) : null;
  const referred = refs.flatMap((id) => names?.get(id) ?? []);
  if (referred.length < refs.length) return null;
  return [...fields.filter((name) => typeof name === "string"), ...referred];
}

/** Adds to the destinations where they lead. */
function completed(document: WidgetDocument, records: readonly ActionRecord[]): Promise<WidgetAction[]> {
  return Promise.all(
    records.map(async ({ subtype, data }) =>
      subtype === "GoTo" ? { subtype, data: await goToData(document, data.D) } : { subtype, data },
    ),
  );
}

async function goToData(document: WidgetDocument, D: unknown): Promise<WidgetActionData> {
  const [target, fit, ...args] = (await explicitDestination(document, D)) ?? [];
  return { D, page: await pageOf(document, target), fit: nameIn(fit), args };
}

async function explicitDestination(document: WidgetDocument, D: unknown): Promise<readonly unknown[] | null> {
  if (Array.isArray(D)) return D;
  const name = typeof D === "string" ? D : nameIn(D);
  if (name === null) return null;
  try {
    return await document.rendererDocument.getDestination(name);
  } catch {
    return null; // the drawing has no such place
  }
}

/** The text of a PDF name. */
function nameIn(value: unknown): string | null {
  const name = typeof value === "object" && value !== null && "name" in value ? value.name : null;
  return typeof name === "string" ? name : null;
}

async function pageOf(document: WidgetDocument, target: unknown): Promise<number | null> {
  if (typeof target === "number") return placeOfRendererPage(document, target);
  if (typeof target !== "object" || target === null) return null;
  try {
    return placeOfRendererPage(document, await document.rendererDocument.getPageIndex(target as ObjectReference));
  } catch {
    return null; // no page of this drawing
  }
}
