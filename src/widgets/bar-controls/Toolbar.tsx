import { storedText, storeText } from "@app/state/browserStorage";
import { type FocusEvent, type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { classNames } from "../classNames";
import { useDismiss } from "../popup";
import { BarButton } from "./BarButton";

interface ToolbarProps {
  readonly label: string;
  readonly children: ReactNode;
  /** Controls at the right end, which keep their place whatever stands before them. */
  readonly end?: ReactNode;
  /** Takes as many lines as it needs. Otherwise what doesn't fit on the one line stands behind "More tools". */
  readonly wraps?: boolean;
  /** What the row holds now. One that wraps and held the same when the page was left has its lines from the start. */
  readonly holds?: string;
}

/** A row of tools: one tab stop, arrow keys inside, as `installRovingTabIndex` has it for all bars. */
export function Toolbar({ label, children, end, wraps = false, holds = "" }: ToolbarProps) {
  const bar = useRef<HTMLDivElement>(null);
  const tools = useRef<HTMLDivElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  const hidesTools = useOverflow(tools, wraps || isOpen);
  useSteadyHeight(tools, wraps, holds);
  const moreTools = useRef<HTMLButtonElement>(null);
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
        <div ref={tools} className={classNames("tools", !wraps && "one-line", isOpen && "open")}>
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

/**
 * Keeps the lines that a row once took at its width, for as long as it holds the same. The bars and panels below would move
 * else between two clicks on the sheet, whenever the tools for the selected markup come and go.
 */
function useSteadyHeight(tools: { readonly current: HTMLElement | null }, isWanted: boolean, holds: string): void {
  useLayoutEffect(() => {
    const element = tools.current;
    if (!element || !isWanted) return;
    let width = element.offsetWidth;
    element.style.minHeight = lastHeight(holds, width);
    const resized = new ResizeObserver(() => {
      if (element.offsetWidth !== width) element.style.minHeight = "";
      width = element.offsetWidth;
      element.style.minHeight = `${element.offsetHeight}px`;
      storeText(LAST_ROW, `${holds} ${width} ${element.offsetHeight}`);
    });
    resized.observe(element);
    return () => resized.disconnect();
  }, [tools, isWanted, holds]);
}

const LAST_ROW = "quorvel-markup.wrappedRow";

/** Most of a row comes after the first picture of the drawing, which would be fitted to too much room. */
function lastHeight(holds: string, width: number): string {
  const [lastHeld, lastWidth, height] = storedText(LAST_ROW)?.split(" ") ?? [];
  return lastHeld === holds && Number(lastWidth) === width && Number(height) < 200 ? `${height}px` : "";
}

function isOutOfSight(tools: HTMLElement, tool: HTMLElement): boolean {
  return tools.contains(tool) && tool.getBoundingClientRect().top >= tools.getBoundingClientRect().bottom - 2;
}

/** Whether some tools wrap out of sight. While `isPaused`, all of them show and the last answer stands. */
function useOverflow(tools: { readonly current: HTMLElement | null }, isPaused: boolean): boolean {
  const [overflows, setOverflows] = useState(false);
  useLayoutEffect(() => {
    const element = tools.current;
    if (!element || isPaused) return;
    const measure = () => setOverflows(element.scrollHeight > element.clientHeight + 2);
    measure();
    const resized = new ResizeObserver(measure);
    resized.observe(element);
    const changed = new MutationObserver(measure);
    changed.observe(element, { childList: true, characterData: true, subtree: true });
    return () => {
      resized.disconnect();
      changed.disconnect();
    };
  }, [tools, isPaused]);
  return overflows;
}
