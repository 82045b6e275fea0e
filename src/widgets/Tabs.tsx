import type { IconName } from "@app/model/tool-registry/icons";
import { moveFocus } from "./arrowKeys";
import { Icon } from "./Icon";

export interface Tab<Id extends string = string> {
  readonly id: Id;
  readonly label: string;
  /** What assistive technology says, where the label is a short form. */
  readonly name?: string;
  /** Stands in place of the label, which then is the tooltip. */
  readonly icon?: IconName;
  /** The tooltip, where it says more than the label. */
  readonly help?: string;
  /** By which guides find it. */
  readonly helpKey?: string;
}

interface TabsProps<Id extends string> {
  readonly label: string;
  readonly tabs: readonly Tab<Id>[];
  /** Null while none of them is shown. */
  readonly chosen: Id | null;
  readonly onChoose: (id: Id) => void;
}

/** One tab stop; arrow keys choose the neighbour. */
export function Tabs<Id extends string>({ label, tabs, chosen, onChoose }: TabsProps<Id>) {
  const tabStop = tabs.some(({ id }) => id === chosen) ? chosen : tabs[0]?.id;
  return (
    <div
      className="tabs"
      role="tablist"
      aria-label={label}
      onKeyDown={(event) => {
        const items = [...event.currentTarget.querySelectorAll<HTMLElement>("[role='tab']")];
        const reached = moveFocus(event, items, "across");
        if (reached) onChoose(tabs[items.indexOf(reached)]!.id);
      }}
    >
      {tabs.map(({ id, label: word, name, icon, help, helpKey }) => (
        <button
          key={id}
          type="button"
          role="tab"
          aria-selected={id === chosen}
          aria-label={name ?? (icon && word)}
          title={help ?? (icon && word)}
          data-help={helpKey}
          tabIndex={id === tabStop ? 0 : -1}
          onClick={() => onChoose(id)}
        >
          {icon ? <Icon name={icon} size={18} /> : <span data-word={word}>{word}</span>}
        </button>
      ))}
    </div>
  );
}
