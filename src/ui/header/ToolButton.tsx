import { chooseTool, isOnlyOffered } from "@app/commands/tool-choice/chooseTool";
import { toolsById } from "@app/commands/tool-choice/ribbonTabs";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useShortcutHints } from "@app/ui/menus/commands/shortcuts";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { useIsReady } from "./useIsReady";

interface ToolButtonProps {
  readonly tool: ToolKind;
  /** Shows the tool's name beside its icon. */
  readonly worded?: boolean;
  /** The colour that the tool will draw with. */
  readonly mark?: string;
  /** It draws nothing, and is no tool to be laid aside. */
  readonly stays?: boolean;
}

/** Takes up a tool. The one in use is laid aside by the same button. */
export function ToolButton({ tool, worded, mark, stays }: ToolButtonProps) {
  const { label, icon } = toolsById.get(tool)!;
  const isCurrent = useAppStore((state) => state.tool === tool);
  const isReady = useIsReady();
  const { key: keyOf } = useShortcutHints();
  return (
    <BarButton
      icon={icon}
      label={label}
      word={worded ? label : undefined}
      shortcut={keyOf(`tool:${tool}`)}
      tool={tool}
      mark={mark}
      pressed={isCurrent}
      disabled={!isReady}
      onClick={() => chooseTool(isCurrent && !stays && !isOnlyOffered(tool) ? "select" : tool)}
    />
  );
}
