import { countText } from "@app/model/wording";
import { askInDialog } from "@app/state/dialogQuestion";

/** Asks before a file goes out in which the signatures of these fields don't hold. Without such fields it may go. */
export async function agreesToBreak(
  fields: readonly string[],
  action: "Save" | "Download" | "Sign",
  hiddenLayers = 0,
): Promise<boolean> {
  return fields.length === 0 || askAnyway(action, signatureBreakWarning(fields, hiddenLayers));
}

/** Asks before a copy goes out in which people can still find what was deleted. */
export function agreesToRemains(name: string, action: Action): Promise<boolean> {
  const text = `${name} is too large or too damaged to be written anew. What was deleted in it can still be found in the copy.`;
  return askAnyway(action, text);
}

type Action = "Save" | "Download" | "Sign" | "Change" | "Share" | "Add";

export function askAnyway(action: Action, text: string): Promise<boolean> {
  return askInDialog({ title: `${action} anyway?`, text, action: `${action} anyway`, danger: true });
}

/** `fields` are those whose signatures won't hold; `hiddenLayers` counts layers of the PDF that can't stay hidden then. */
export function signatureBreakWarning(fields: readonly string[], hiddenLayers = 0): string {
  const names = fields.map((name) => `"${name}"`).join(", ");
  const signatures =
    fields.length === 1
      ? `The signature ${names} does not allow these changes and will show the drawing as changed.`
      : `The signatures ${names} do not allow these changes and will show the drawing as changed.`;
  return hiddenLayers > 0 ? `${signatures} ${visibleLayersText(hiddenLayers)}` : signatures;
}

/** For a signed file whose signatures hold as long as nobody changes its layers. */
export function signedLayersWarning(hiddenLayers: number): string {
  return `This file is signed, so its layers stay as they are: ${visibleLayersText(hiddenLayers)}`;
}

function visibleLayersText(count: number): string {
  return `${countText(count, "layer")} hidden in the Layers panel will be visible in the downloaded file.`;
}
