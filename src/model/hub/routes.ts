/** The screens of the hub, which stand in the fragment of the page's address. */
export type HubRoute =
  | { readonly view: "viewer" | "home" | "projects" | "sessions" | "accounts" | "settings" }
  | { readonly view: "documents"; readonly folder?: string }
  | { readonly view: "project"; readonly project: string; readonly folder?: string }
  | { readonly view: "account"; readonly account: string; readonly folder?: string }
  | { readonly view: "join"; readonly kind: "session" | "project"; readonly code: string };

/** A join link is acted on while the drawing still shows. */
export function showsDrawing({ view }: HubRoute): boolean {
  return view === "viewer" || view === "join";
}

/**
 * Screens whose address is their name alone.
 */
const PLAIN_VIEWS = ["viewer", "home", "projects", "sessions", "accounts", "settings"] as const;

/** What names no screen shows the drawing. */
export function parseRoute(fragment: string): HubRoute {
  const pieces = decodedPieces(fragment.replace(/^#?\/?/, ""));
  // Bad escapes and an empty fragment both leave `first` empty, which ends at the drawing.
  const [first = "", second = "", third = ""] = pieces ?? [];
  const plain = PLAIN_VIEWS.find((view) => view === first);
  // Has to come before the plain views, where "projects" is found as well: otherwise "projects/p1"
  // would open the list instead of the project.
  if (first === "projects" && second) return { view: "project", project: second, ...folderOf(third) };
  if (plain) return { view: plain };
  if (first === "documents") return { view: "documents", ...folderOf(second) };
  if (first === "account")
    return second ? { view: "account", account: second, ...folderOf(third) } : { view: "accounts" };
  if (first !== "join") return { view: "viewer" };
  const isKnown = second === "session" || second === "project";
  // A join link of another kind or without a code leads to the home screen.
  return isKnown && third ? { view: "join", kind: second, code: third } : { view: "home" };
}

/** Null when a piece has bad escapes. */
function decodedPieces(path: string): string[] | null {
  try {
    // Split before decoding, so that an escaped slash stays inside its piece: "documents/a%2Fb"
    // names the folder "a/b".
    return path.split("/").map(decodeURIComponent);
  } catch {
    return null;
  }
}

/**
 * Leaves the member out for an empty piece, so a route never holds an empty folder.
 */
function folderOf(folder: string): { readonly folder?: string } {
  return folder ? { folder } : {};
}

/**
 * The reverse of `parseRoute`. Each piece is escaped by itself before joining, and a folder that
 * isn't set adds no slash.
 */
export function routeFragment(route: HubRoute): string {
  return `#/${piecesOf(route)
    .filter((piece) => piece !== undefined)
    .map(encodeURIComponent)
    .join("/")}`;
}

function piecesOf(route: HubRoute): (string | undefined)[] {
  switch (route.view) {
    case "documents":
      return ["documents", route.folder];
    case "project":
      // One project shares its first piece with the list of projects; the id behind it tells them
      // apart.
      return ["projects", route.project, route.folder];
    case "account":
      return ["account", route.account, route.folder];
    case "join":
      return ["join", route.kind, route.code];
    default:
      return [route.view];
  }
}
