/** Where the name of a setting may stand. */
const NAMES = "b, strong, legend, label > span:first-of-type, summary, button[type=submit]";
/** These are the control that they name. */
const NAMED_CONTROLS = ".theme-card, summary, button[type=submit]";
const ROWS = ".colour-row, .switch-row";
const CONTROLS = [":is(input, textarea):not([type=file], [hidden])", "select", "button"];

/** Brings the setting of this name into view and gives it the focus; without one, the first field. */
export function focusSetting(page: HTMLElement, label: string): void {
  const wanted = plain(label);
  const name = [...page.querySelectorAll<HTMLElement>(NAMES)].find((element) => nameIn(element) === wanted);
  const own = name?.closest<HTMLElement>(NAMED_CONTROLS) ?? null;
  const place = own ?? name?.closest<HTMLElement>(ROWS) ?? name?.closest<HTMLElement>("label, fieldset") ?? null;
  const control = own ?? (place && firstControl(place)) ?? page.querySelector<HTMLElement>(CONTROLS[0]!);
  (place ?? name)?.scrollIntoView({ block: "center" });
  control?.focus({ preventScroll: place !== null });
}

function firstControl(place: HTMLElement): HTMLElement | null {
  for (const kind of CONTROLS) {
    const control = place.querySelector<HTMLElement>(kind);
    if (control) return control;
  }
  return null;
}

/** Notes may stand behind the name, in elements of their own. */
function nameIn(element: HTMLElement): string {
  const first = [...element.childNodes].find((node) => node.nodeType === Node.TEXT_NODE && plain(node.textContent));
  return plain((first ?? element).textContent);
}

function plain(text: string | null): string {
  return (text ?? "").trim().toLowerCase();
}
