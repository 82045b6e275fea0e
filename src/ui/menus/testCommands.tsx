import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import type { CommandSearchRow } from "./command-search/searchRows";
import { useSearchRows } from "./command-search/useSearchRows";
import { useAppMenus } from "./menu-bar/useAppMenus";

type Commands = readonly CommandSearchRow[];

function CommandReader({ onRead }: { readonly onRead: (commands: Commands) => void }) {
  onRead(useSearchRows(useAppMenus()));
  return null;
}

/** For tests: everything that a person can start now, from the menus to the tools. `why` says why one can't be. */
export function allCommands(): Commands {
  let found: Commands = [];
  const root = createRoot(document.createElement("div"));
  flushSync(() =>
    root.render(
      <CommandReader
        onRead={(commands) => {
          found = commands;
        }}
      />,
    ),
  );
  root.unmount();
  return found;
}
