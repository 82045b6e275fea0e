import type { IconName } from "@app/model/tool-registry/icons";
import type { CSSProperties, MouseEvent, ReactNode, Ref } from "react";
import { classNames } from "../classNames";
import { Icon } from "../Icon";

export interface BarButtonProps {
  /** May be left out where a face says more. */
  readonly icon?: IconName;
  /** Names the button and is its tooltip. */
  readonly label: string;
  /** Another tooltip, where it says more than the label. */
  readonly help?: string;
  readonly onClick: (event: MouseEvent) => void;
  readonly disabled?: boolean;
  readonly pressed?: boolean;
  /** A word beside the icon, which narrow windows leave out. Before a face it names that, and stays. */
  readonly word?: string;
  /** The value that the button changes, as "1.5 pt" or a swatch. It always shows, and a text is part of the name. */
  readonly face?: ReactNode;
  /** The key as shown. */
  readonly shortcut?: string;
  /** The colour that a marking tool will draw with. */
  readonly mark?: string;
  /** Given when it opens a menu or a popup: whether that is open now. */
  readonly opens?: boolean;
  /** An arrow beside the icon, where that alone doesn't tell that there is a list. */
  readonly arrow?: boolean;
  /** The tool that it stands for, by which guides find it. */
  readonly tool?: string;
  /** For rows of lists and tables. */
  readonly small?: boolean;
  readonly ref?: Ref<HTMLButtonElement>;
}

/** The icon button of bars, heads of panels and rows. */
export function BarButton({
  icon,
  label,
  help = label,
  onClick,
  disabled,
  pressed,
  word,
  face,
  shortcut,
  mark,
  opens,
  arrow,
  tool,
  small,
  ref,
}: BarButtonProps) {
  // The second half of a double click would switch off what the first one has switched on.
  const isSwitch = pressed !== undefined || opens !== undefined;
  const isArrow = icon === "chevronDown" && opens !== undefined;
  return (
    <button
      ref={ref}
      type="button"
      className={classNames("tbtn", small && "small", isArrow && "arrow")}
      style={mark === undefined ? undefined : ({ "--mark": mark } as CSSProperties)}
      title={shortcut ? `${help} (${shortcut})` : help}
      aria-label={typeof face === "string" && !face.startsWith(label) ? `${label}: ${face}` : label}
      aria-pressed={pressed}
      aria-expanded={opens}
      data-tool={tool}
      disabled={disabled}
      onClick={(event) => (event.detail < 2 || !isSwitch) && onClick(event)}
    >
      {icon && <Icon name={icon} />}
      {word && <span className={face === undefined ? undefined : "quiet"}>{word}</span>}
      {/* Two words to those who read the page's text. */}
      {word && face !== undefined && " "}
      {face !== undefined && <span className="face">{face}</span>}
      {opens !== undefined && (arrow || word || face !== undefined) && <Icon name="chevronDown" size={12} />}
    </button>
  );
}
