// Finds what asks for the drawing in front after a wait: by then it may be another one.
import { readdirSync, readFileSync } from "node:fs";
import { parseAst } from "vite";

const ASKS = new Set([
  "frontDrawing",
  "engineInFront",
  "storeInFront",
  "callEngine",
  "op",
  "onPages",
  "runBusy",
  "changeDrawing",
]);
/** They hold the turn while they run what they are given: the front stays what it is. */
const HOLD_TURN = new Set([
  "op",
  "onPages",
  "inTurn",
  "openInTurn",
  "runBusy",
  "changeDrawing",
  "whileInFront",
  "workOn",
]);
const LATER = new Set(["then", "catch", "finally", "setTimeout", "requestAnimationFrame", "requestIdleCallback"]);
const FUNCTIONS = new Set(["FunctionDeclaration", "FunctionExpression", "ArrowFunctionExpression"]);

/** The lines of one file that do. */
export function asksAfterWait(code, lang) {
  const lines = new Set();
  visit(parseAst(code, { lang }), { waited: false, held: false });
  return [...lines].sort((a, b) => a - b);

  /** Goes through the code in the order in which it runs. `scope.waited` is set once the function has waited. */
  function visit(node, scope, role) {
    if (FUNCTIONS.has(node.type)) {
      const waited = role === "later" || (role === "inline" && scope.waited);
      const held = role === "turn" || node.params.some(isTurn) || (role === "inline" && scope.held);
      visit(node.body, { waited, held });
      return;
    }
    if (node.type === "IfStatement") {
      visit(node.test, scope);
      const ways = [node.consequent, node.alternate].filter(Boolean).map((part) => {
        const way = { ...scope };
        visit(part, way);
        return { ...way, ends: leaves(part) };
      });
      scope.waited ||= ways.some(({ waited, ends }) => waited && !ends);
      return;
    }
    const name = node.type === "CallExpression" ? (node.callee.name ?? node.callee.property?.name) : null;
    const { waited } = scope;
    for (const child of childrenOf(node)) {
      if (isComparison(node) && child.callee?.name === "frontDrawing") continue; // it looks whether its drawing is still there
      const isGiven = name && node.arguments.includes(child);
      const isInGiven = role === "turn" && /^(ObjectExpression|Property)$/.test(node.type); // `read` in `changeDrawing(label, work, { read })`
      const given = HOLD_TURN.has(name) ? "turn" : LATER.has(name) ? "later" : "inline";
      visit(child, scope, isGiven ? given : isInGiven ? role : undefined);
    }
    if (node.type === "AwaitExpression") scope.waited = true;
    if (/^(For|While|DoWhile)/.test(node.type) && scope.waited && !waited) visit(node.body, scope); // the second round
    if (!ASKS.has(node.callee?.name) || !scope.waited || scope.held || isTold(node)) return;
    lines.add(code.slice(0, node.start).split("\n").length);
  }
}

const isComparison = ({ type, operator }) => type === "BinaryExpression" && /^[!=]==$/.test(operator);
const isTurn = ({ typeAnnotation }) => /^(Turn|PageWork)$/.test(typeAnnotation?.typeAnnotation?.typeName?.name ?? "");
const TELLING = /^(drawing|picture|lock|of|within)$/;
/** The call names its drawing, a picture of it, what protects it, or its turn. */
const isTold = ({ arguments: given }) =>
  given.some(({ type, name, properties, property }) =>
    type === "ObjectExpression"
      ? properties.some(({ key }) => TELLING.test(key?.name))
      : TELLING.test(name ?? property?.name),
  );
const leaves = (node) =>
  /^(Return|Throw|Continue|Break)Statement$/.test((node.type === "BlockStatement" ? node.body.at(-1) : node)?.type);
function childrenOf(node) {
  return Object.values(node)
    .flat()
    .filter((child) => typeof child?.type === "string");
}

export function allAsksAfterWait() {
  const files = readdirSync("src", { recursive: true })
    .map((file) => `src/${file}`)
    .filter((file) => /\.tsx?$/.test(file) && !/\.test\.|\.d\.ts|\/test[A-Z-]|^src\/adapter\//.test(file));
  const found = files.map((file) => [
    file,
    asksAfterWait(readFileSync(file, "utf8"), file.endsWith("x") ? "tsx" : "ts"),
  ]);
  return Object.fromEntries(found.filter(([, lines]) => lines.length > 0).sort());
}
