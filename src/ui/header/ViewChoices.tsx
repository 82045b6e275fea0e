import type { IconName } from "@app/model/tool-registry/icons";
import { moveFocus } from "@app/widgets/arrowKeys";
import { Icon } from "@app/widgets/Icon";
import { useIsReady } from "./useIsReady";

interface ViewChoicesProps<Id extends string> {
  readonly label: string;
  readonly choices: readonly { readonly id: Id; readonly label: string; readonly icon: IconName }[];
  readonly chosen: Id;
  readonly onChoose: (id: Id) => void;
  /** Shows the words beside the icons. */
  readonly worded?: boolean;
}

/** One of a few ways to show the pages, as buttons of a bar. One tab stop; arrow keys choose. */
export function ViewChoices<Id extends string>({ label, choices, chosen, onChoose, worded }: ViewChoicesProps<Id>) {
  const isReady = useIsReady();
  return (
    <div
      className="view-choices"
      role="radiogroup"
      aria-label={label}
      onKeyDown={(event) => {
        const buttons = [...event.currentTarget.querySelectorAll("button")];
        const reached = moveFocus(event, buttons, "both");
        if (reached) onChoose(choices[buttons.indexOf(reached)]!.id);
      }}
    >
      {choices.map((choice) => (
        // biome-ignore lint/a11y/useSemanticElements: a radio button can't hold an icon
        <button
          key={choice.id}
          type="button"
          role="radio"
          className="tbtn"
          aria-checked={choice.id === chosen}
          aria-label={choice.label}
          title={choice.label}
          tabIndex={choice.id === chosen ? 0 : -1}
          disabled={!isReady}
          onClick={() => onChoose(choice.id)}
        >
          <Icon name={choice.icon} />
          {worded && <span>{choice.label}</span>}
        </button>
      ))}
    </div>
  );
}
