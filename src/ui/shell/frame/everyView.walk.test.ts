/*
 * Walks the app's views in a real browser and collects their faults as plain sentences, which the
 * single test expects to be none. The walk hands each view to a callback, which also clicks
 * through the tabs not yet selected. Each stop is measured at six combinations of window size and
 * interface scale for controls out of reach and cut texts, then checked by axe in light and dark.
 * Size, scale and theme are shared by the whole page, so they are put back before the next stop.
 */
import { PERSONAL } from "@app/collab/library/store/libraryItems";
import { library } from "@app/collab/library/store/opened";
import { openLibrary } from "@app/collab/library/store/openLibrary";
import { openBytes } from "@app/drawings/opening/openBytes";
import { setInterfaceScale } from "@app/state/interface-options/interfaceOptions";
import { setThemeMode } from "@app/state/theme/themeChanges";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { wait } from "@quorvel/core/events/wait";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import checker from "axe-core/axe.min.js?raw";
import { afterEach, beforeEach, expect, test } from "vitest";
import { page } from "vitest/browser";
import { showFrame } from "./testFrame";
import { forEachView, standstill } from "./testViews";

/**
 * The checker comes in as raw text and runs as a page script, so its API is found on the window
 * and not through an import.
 */
declare global {
  interface Window {
    axe: typeof import("axe-core");
  }
}

beforeEach(async () => {
  const [script, style] = ["script", "style"].map((name) => document.createElement(name));
  script!.textContent = checker;
  style!.textContent = "* { transition: none !important }"; // colours on their way to others are no faults
  // An inline script runs as it is appended, so window.axe exists before the frame is shown.
  document.head.append(script!, style!);
  return showFrame();
});
// A test that fails midway skips its own reset, so the scale is put back here too.
afterEach(() => setInterfaceScale(100));

const CONTROLS = "button, input:not([type=color], [type=file]), select, textarea, a[href], [role='tab'], summary";
const WINDOWS = [
  [1440, 900, 100],
  [1440, 900, 150],
  [1024, 768, 100],
  [1024, 768, 150],
  [768, 1024, 100],
  [768, 1024, 150],
] as const;

test("every dialog, panel and card can be read and reached in small windows and with large letters", {
  timeout: 900_000,
}, async () => {
  await openBytes(testDrawing(["Door 7", "", "Roof"]), "A drawing with a long name, as offices give them, rev C.pdf");
  await keepInLibrary("Plan.pdf");
  const faults: string[] = [];
  const views: string[] = [];
  const look = async (view: HTMLElement, name: string) => {
    views.push(name);
    faults.push(...(await everyFaultOf(view)).map((fault) => `${name}, ${fault}`));
  };
  await forEachView(async (view, name) => {
    await look(view, name);
    // The list is fixed before the first click, so tabs that change their selected state neither
    // drop out nor come twice. Tabs that first appear after a click are not visited.
    for (const tab of view.querySelectorAll<HTMLElement>("[role='tab'][aria-selected='false']")) {
      tab.click();
      await standstill();
      await look(view, `${name}: ${tab.ariaLabel ?? tab.textContent}`);
    }
  });
  expect(faults).toEqual([]);
  // An empty fault list would also come from a walk that found few views, so the number of stops,
  // tabs included, has a lower bound.
  expect(views.length).toBeGreaterThan(75);
});

async function everyFaultOf(view: HTMLElement): Promise<string[]> {
  const faults: string[] = [];
  for (const [width, height, scale] of WINDOWS) {
    await page.viewport(width, height);
    setInterfaceScale(scale);
    await standstill(40);
    let found = faultsOf(view);
    // On a busy machine the view is still on its way to its new size.
    for (let tries = 0; tries < 20 && found.length > 0; tries++) {
      // Only a view with faults is measured again, so a clean one costs no wait, while a lasting
      // fault takes all 20 tries, at least two seconds per window.
      await wait(100);
      found = faultsOf(view);
    }
    faults.push(...found.map((fault) => `${width} wide at ${scale}%: ${fault}`));
  }
  await page.viewport(1300, 900);
  setInterfaceScale(100);
  for (const mode of ["light", "dark"] as const) {
    setThemeMode(mode);
    faults.push(...(await unreadable(view)).map((fault) => `${mode}: ${fault}`));
  }
  setThemeMode("light");
  return faults;
}

/** The home area lists it among the recent files. */
async function keepInLibrary(name: string): Promise<void> {
  await openLibrary();
  const place = { space: PERSONAL, parentId: null, name, mime: "application/pdf" };
  const { id } = await library().addDrawing(place, testDrawing([""]), writeXfdf([]));
  await library().markOpened(id);
}

/** What an accessibility checker says of colours, names and roles. */
async function unreadable(view: HTMLElement): Promise<string[]> {
  if (!view.isConnected) return []; // a card goes with its tool
  const exclude = [".dynamic-stamp"]; // it has the colour of its stamp
  const { violations } = await window.axe.run({ include: [view], exclude }, { resultTypes: ["violations"] });
  return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id} at ${html.slice(0, 120)}`));
}

/** Controls that nobody can press, and texts that are cut without telling the rest. */
function faultsOf(view: HTMLElement): string[] {
  const elements = [...view.querySelectorAll<HTMLElement>("*")].filter(isSeen);
  // Scrolling happens while the controls are examined, after the filter has settled which elements
  // count as seen.
  return [
    ...elements.filter((element) => element.matches(CONTROLS)).flatMap((control) => whyUnreachable(control) ?? []),
    ...elements.filter(isCut).map(({ textContent }) => `"${textContent}" is cut`),
  ];
}

function isSeen(element: HTMLElement): boolean {
  const { width, height } = element.getBoundingClientRect();
  const isShown = element.checkVisibility({ visibilityProperty: true, opacityProperty: true });
  return isShown && width > 1 && height > 1 && element.closest(".unseen") === null;
}

function whyUnreachable(control: HTMLElement): string | null {
  // This must come before measuring: a control further down a scrolling list counts as reachable
  // if scrolling brings it into the window.
  control.scrollIntoView({ block: "nearest", inline: "nearest" });
  const { left, top, right, bottom } = control.getBoundingClientRect();
  const name = control.ariaLabel ?? (control as HTMLInputElement).labels?.[0]?.textContent ?? control.textContent;
  // One pixel of slack absorbs rounding: in a window 768 wide, a right edge at 769 passes and one
  // at 770 lies outside.
  if (left < -1 || top < -1 || right > innerWidth + 1 || bottom > innerHeight + 1) return `"${name}" lies outside`;
  const hit = document.elementFromPoint((left + right) / 2, (top + bottom) / 2);
  // The topmost element at the centre may be an icon inside the control, or the label wrapped
  // around an input; pressing either still works the control.
  const isHit = hit !== null && (control.contains(hit) || hit.closest("label")?.contains(control));
  return isHit ? null : `"${name}" is covered by ${hit?.tagName} ${hit?.className}`;
}

function isCut(element: HTMLElement): boolean {
  // Only text directly inside the element counts, so a container isn't blamed for its children's
  // text.
  const hasText = [...element.childNodes].some((node) => node.nodeType === Node.TEXT_NODE && node.textContent?.trim());
  if (!hasText || element.scrollWidth <= element.clientWidth + 1) return false;
  // Overflow that stays visible spills over but remains readable, and a title on the element or an
  // ancestor tells the rest.
  return getComputedStyle(element).overflowX !== "visible" && element.closest("[title]") === null;
}
