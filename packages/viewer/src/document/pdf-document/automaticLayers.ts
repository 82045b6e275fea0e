import { defaultHiddenGroups } from "../../rendering/coarse-pass/hiddenGroups";
import type { DocumentFile } from "../opening/documentFile";
import { transportOf } from "../renderer/innerState";
import type { RendererDocument } from "../renderer/rendererLibrary";

const LAYER_REQUEST = "GetOptionalContentConfig";

/** What the parsing worker tells of a file's layers. */
interface LayerSettings {
  readonly baseState: string | null;
  /** The ids of groups: their object numbers, followed by "R". */
  readonly on: readonly string[];
  readonly off: readonly string[];
  readonly groups: readonly LayerGroup[];
}
interface LayerGroup {
  readonly id: string;
  readonly usage: { readonly view: { readonly viewState: "ON" | "OFF" } | null };
}

/**
 * Has the renderer show the layers that the file shows. By itself it hides each one whose usage says so, also where no
 * automatic state lists it, and then the usage doesn't count. A file that is read by ranges keeps the renderer's answer.
 */
export function heedAutomaticLayers(document: RendererDocument, file: DocumentFile): void {
  const handler = transportOf(document)?.messageHandler;
  const send = handler?.sendWithPromise?.bind(handler);
  if (!handler || !send) return;
  handler.sendWithPromise = async (name, data) => {
    const answer = await send(name, data);
    return name === LAYER_REQUEST && answer ? asInFile(answer as LayerSettings, file) : answer;
  };
}

async function asInFile(settings: LayerSettings, file: DocumentFile): Promise<LayerSettings> {
  if (!settings.groups.some((group) => isDisputed(group, settings))) return settings;
  const objects = file.objects ?? (file.wholeFileBytes() && (await file.whenObjects()));
  const hidden = objects && defaultHiddenGroups(objects);
  if (!hidden) return settings;
  const groups = settings.groups.map((group) => ({ ...group, usage: { ...group.usage, view: null } }));
  const off = groups.map(({ id }) => id).filter((id) => hidden.has(Number.parseInt(id, 10)));
  return { ...settings, baseState: "ON", on: [], off, groups };
}

/** Whether a layer's usage says otherwise than the file's list of layers that are on and off. */
function isDisputed({ id, usage }: LayerGroup, { baseState, on, off }: LayerSettings): boolean {
  const isOn = !off.includes(id) && (baseState !== "OFF" || on.includes(id));
  return usage.view !== null && (usage.view.viewState === "ON") !== isOn;
}
