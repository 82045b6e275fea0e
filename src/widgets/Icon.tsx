import { type IconName, icons } from "@app/model/tool-registry/icons";
import { classNames } from "./classNames";

interface IconProps {
  readonly name: IconName;
  /** In pixels. Without it the place decides: 18 in bars, 16 in menus and panels, 14 in rows. */
  readonly size?: number;
  /** A markup's own colour. It belongs on white paper, so dark colour sets put a white tile behind it. */
  readonly colour?: string;
  /** Turns: something is going on. */
  readonly spin?: boolean;
}

/** A drawing beside a word, or inside a control that has a name of its own: assistive technology passes over it. */
export function Icon({ name, size, colour, spin }: IconProps) {
  const Drawing = icons[name];
  return (
    <Drawing
      className={classNames("icon", colour !== undefined && "drawn", spin && "spin")}
      style={{ width: size, height: size, color: colour }}
      aria-hidden="true"
    />
  );
}
