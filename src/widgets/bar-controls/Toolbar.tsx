import { type FocusEvent, type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { classNames } from "../classNames";
import { useDismiss } from "../popup/useDismiss";
import { BarButton } from "./BarButton";
import { useKeptLines } from "./keptLines";

interface ToolbarProps {
  readonly label: string;
  readonly children: ReactNode;
  /** Controls at the right end, which keep their place whatever stands before them. */
  readonly end?: ReactNode;
  /**
   * What the row is for now. Such a row takes as many lines as it needs, and keeps them until it is for something else. Any
   * other stays on one line, and what doesn't fit stands behind "More tools".
   */
  readonly wrapsFor?: string;
}

/** A row of tools: one tab stop, arrow keys inside, as `installRovingTabIndex` has it for all bars. */
export function Toolbar({ label, children, end, wrapsFor }: ToolbarProps) {
  const bar = useRef<HTMLDivElement>(null);
  const tools = useRef<HTMLDivElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  const wraps = wrapsFor !== undefined;
  const moreTools = useRef<HTMLButtonElement>(null);
  const hidesTools = useOverflow(tools, moreTools, wraps || isOpen);
  useKeptLines(tools, wrapsFor);
  useDismiss(isOpen, bar, () => {
    // The focus must not stay on a tool that goes out of sight.
    if (tools.current?.contains(document.activeElement)) moreTools.current?.focus();
    setIsOpen(false);
  });

  const onFocus = ({ target }: FocusEvent<HTMLElement>) => {
    // The keyboard came to a tool out of sight.
    if (!isOpen && hidesTools && isOutOfSight(tools.current!, target)) setIsOpen(true);
  };
  return (
    <div ref={bar} className="toolbar" role="toolbar" aria-label={label} onFocus={onFocus}>
      <div className="tools-room">
        <div ref={tools} className={classNames("tools", wraps && "wraps", isOpen && "open")}>
          {children}
        </div>
      </div>
      {(end || hidesTools) && (
        <div className="last">
          {hidesTools && (
            <BarButton
              ref={moreTools}
              icon="moreTools"
              label="More tools"
              opens={isOpen}
              onClick={() => setIsOpen(!isOpen)}
            />
          )}
          {end}
        </div>
      )}
    </div>
  );
}

/** What stands in a tool's popup is in sight. */
function isOutOfSight(tools: HTMLElement, tool: HTMLElement): boolean {
  const isTool = tool.closest(".tools, [popover]") === tools;
  return isTool && tool.getBoundingClientRect().top >= tools.getBoundingClientRect().bottom - 2;
}

interface Shown {
  readonly current: HTMLElement | null;
}

/**
 * Whether some tools wrap out of sight without the button that leads to them, which takes room itself. While `isPaused`, all
 * of them show and the last answer stands.
 */
function useOverflow(tools: Shown, moreTools: Shown, isPaused: boolean): boolean {
  const [overflows, setOverflows] = useState(false);
  useLayoutEffect(() => {
    const element = tools.current;
    if (!element || isPaused) return;
    const measure = () => {
      const button = moreTools.current;
      if (button) button.style.display = "none";
      setOverflows(element.scrollHeight > element.clientHeight + 2);
      if (button) button.style.display = "";
    };
    measure();
    const resized = new ResizeObserver(measure);
    resized.observe(element);
    const changed = new MutationObserver(measure);
    changed.observe(element, { childList: true, characterData: true, subtree: true });
    return () => {
      resized.disconnect();
      changed.disconnect();
    };
  }, [tools, moreTools, isPaused]);
  return overflows;
}
