import type { IconName } from "@app/model/tool-registry/icons";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { type CommandId, commandLabel, commands } from "./commands";
import { runCommand } from "./runCommand";
import { useShortcutHints } from "./shortcuts";

interface CommandButtonProps {
  readonly id: CommandId;
  readonly icon: IconName;
  readonly disabled?: boolean;
  /** Its tooltip leaves the key out. */
  readonly keyless?: true;
}

/** A button of a bar that runs a command, and says its name and key. */
export function CommandButton({ id, icon, disabled, keyless }: CommandButtonProps) {
  const { key: keyOf } = useShortcutHints();
  return (
    <BarButton
      icon={icon}
      label={commandLabel(commands[id])}
      shortcut={keyless ? undefined : keyOf(id)}
      disabled={disabled}
      onClick={() => runCommand(id)}
    />
  );
}
