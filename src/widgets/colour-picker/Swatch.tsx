import { colourName } from "@app/model/measuring/quantity-units/colourNames";
import { classNames } from "../classNames";

interface SwatchProps {
  /** Null is no colour. */
  readonly colour: string | null;
  readonly label: string;
  readonly pressed?: boolean;
  /** Without it the swatch only shows its colour. */
  readonly onPick?: () => void;
  /** The tooltip, where it isn't the label. */
  readonly help?: string;
}

/** One colour, of a grid of colours or beside a word. */
export function Swatch({ colour, label, pressed, onPick, help = label }: SwatchProps) {
  const look = {
    className: classNames("swatch", colour === null && "none"),
    style: colour === null ? undefined : { background: colour },
    title: help,
    "aria-label": label,
    // A code alone says nothing to who can't see it.
    "aria-description": colour !== null && label.includes(colour) ? colourName(colour) : undefined,
  };
  if (!onPick) return <span {...look} role="img" />;
  return <button type="button" {...look} aria-pressed={pressed} onClick={onPick} />;
}
