/** Whether an event happened in a field that takes text or a choice. */
export function isEditable(target: EventTarget | null): boolean {
  const element = target instanceof Text ? target.parentElement : target;
  return element instanceof HTMLElement && (element.isContentEditable || element.matches("input, textarea, select"));
}
