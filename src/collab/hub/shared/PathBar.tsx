/*
 * Draws a path as a row of links to the folders above, followed by the current place as plain text
 * or as the heading of the screen.
 */
import "./folders.css";
import { Icon } from "@app/widgets/Icon";

export interface PathStep {
  readonly key: string;
  readonly name: string;
  /**
   * Not called for the last step, which is drawn without a button.
   */
  readonly go: () => void;
}

interface PathBarProps {
  readonly label: string;
  /** From the top down. The last one is where the person is. */
  readonly steps: readonly PathStep[];
  /** It is the title of the screen. */
  readonly isTitle?: boolean;
}

export function PathBar({ label, steps, isTitle }: PathBarProps) {
  // Undefined when there are no steps; the bar is then an empty `nav`.
  const here = steps.at(-1);
  return (
    <nav className="path-bar" aria-label={label}>
      {steps.slice(0, -1).map(({ key, name, go }) => (
        <span key={key}>
          <button type="button" className="btn link" title={name} onClick={go}>
            <span className="cut">{name}</span>
          </button>
          <Icon name="chevronRight" size={14} />
        </span>
      ))}
      {here &&
        (isTitle ? (
          <h1 className="cut" title={here.name}>
            {here.name}
          </h1>
        ) : (
          <span className="cut" title={here.name} aria-current="location">
            {here.name}
          </span>
        ))}
    </nav>
  );
}
