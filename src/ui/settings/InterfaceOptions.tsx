/*
 * Shows interface size, contrast and markup palette as three groups of radio rows. It keeps no
 * state: the current values come from one hook, and a choice goes straight to its setter, so there
 * is no separate step to save.
 */
import {
  type ContrastMode,
  INTERFACE_SCALES,
  type MarkupPalette,
  setContrastMode,
  setInterfaceScale,
  setMarkupPalette,
} from "@app/state/interface-options/interfaceOptions";
import { useAccessibilityPrefs } from "@app/state/interface-options/useAccessibilityPrefs";
import { RadioRows } from "@app/widgets/field/choices";

/**
 * Built once from the shared list, so a size added there also appears here. The value stays a
 * number, and only 100 carries a note.
 */
const SCALES = INTERFACE_SCALES.map((scale) => ({
  value: scale,
  label: `${scale} percent`,
  note: scale === 100 ? "The sheet keeps its own zoom" : undefined,
}));

/**
 * The type checks each value but not that the list is complete: a new mode needs its row added by
 * hand.
 */
const CONTRASTS: readonly { readonly value: ContrastMode; readonly label: string }[] = [
  { value: "off", label: "Off" },
  { value: "on", label: "On" },
  { value: "system", label: "Follow the system" },
];

const PALETTES: readonly { readonly value: MarkupPalette; readonly label: string; readonly note?: string }[] = [
  { value: "standard", label: "Standard" },
  {
    value: "safe",
    label: "Colour-blind safe",
    note: "Eight colours that stay apart for most kinds of colour blindness. Markups already drawn keep their colour.",
  },
];

/** The choices for a larger or clearer interface. */
export function InterfaceOptions() {
  const { scale, contrast, palette } = useAccessibilityPrefs();
  return (
    <>
      <RadioRows label="Interface size" value={scale} choices={SCALES} onChange={setInterfaceScale} />
      <RadioRows label="Contrast" value={contrast} choices={CONTRASTS} onChange={setContrastMode} />
      <RadioRows label="Markup colours" value={palette} choices={PALETTES} onChange={setMarkupPalette} />
    </>
  );
}
