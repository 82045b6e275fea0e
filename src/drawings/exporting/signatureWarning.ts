/** `fields` are those whose signatures won't hold; `hiddenLayers` counts layers of the PDF that can't stay hidden then. */
export function signatureBreakWarning(
  fields: readonly string[],
  hiddenLayers = 0,
  question = "Download anyway?",
): string {
  const names = fields.map((name) => `"${name}"`).join(", ");
  const signatures =
    fields.length === 1
      ? `The signature ${names} does not allow these changes and will show the drawing as changed.`
      : `The signatures ${names} do not allow these changes and will show the drawing as changed.`;
  const layers = hiddenLayers === 1 ? "1 layer" : `${hiddenLayers} layers`;
  const visible = ` ${layers} hidden in the Layers panel will be visible in the downloaded file.`;
  return `${signatures}${hiddenLayers > 0 ? visible : ""} ${question}`;
}
