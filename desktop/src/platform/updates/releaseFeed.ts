// Where new versions are found. Beside the installers of a release lies a short text that names the newest one.

/** Names with one value each. */
export type FlatValues = Readonly<Record<string, string | boolean>>;

/** Reads lines such as "version: 1.2.3" of a YAML text, and passes over its lists. Null when there is none. */
export function parseFlatYaml(text: string): FlatValues | null {
  const entries = text
    .split(/\r?\n/)
    .map((line) => /^([\w-]+):[ \t]+(?:"([^"]*)"|'([^']*)'|([^#]*?))[ \t]*(?:#.*)?$/.exec(line))
    .filter((found) => found !== null)
    .map(([, name, double, single, bare]) => [name!, double ?? single ?? readScalar(bare!)] as const);
  return entries.length > 0 ? Object.fromEntries(entries) : null;
}

function readScalar(text: string): string | boolean {
  return text === "true" || (text === "false" ? false : text);
}

/** How installs are updated: with an installer on Windows, by another file in an AppImage's place. */
export type UpdatedInstall = "nsis" | "appimage";

const LISTINGS: Readonly<Record<UpdatedInstall, string>> = { nsis: "latest.yml", appimage: "latest-linux.yml" };
const MAX_LISTING_CHARACTERS = 100_000;

/** A file of a release on the server. */
interface ReleaseFile {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
}

export interface Release {
  readonly version: string;
  readonly name: string;
  readonly file: ReleaseFile;
  /** In Base64. */
  readonly sha512: string;
}

export async function findRelease(feed: FlatValues, kind: UpdatedInstall, ask: typeof fetch): Promise<Release> {
  const fileOf = await openFeed(feed, ask);
  const answer = await request(fileOf(LISTINGS[kind]), ask);
  const { version, path, sha512 } = parseFlatYaml((await answer.text()).slice(0, MAX_LISTING_CHARACTERS)) ?? {};
  const isWhole = typeof version === "string" && /^\d+(\.\d+)*(-[\w.]+)?$/.test(version);
  // It becomes the name of a file here.
  const isName = typeof path === "string" && /^\w[\w .-]*$/.test(path);
  if (!isWhole || !isName || typeof sha512 !== "string") throw new Error("The update server's list can't be read.");
  return { version, name: path, file: fileOf(path), sha512 };
}

/** Asks the server for a file. Fails with the system's own word for what went wrong. */
export async function request({ url, headers }: ReleaseFile, ask: typeof fetch): Promise<Response> {
  if (new URL(url).protocol !== "https:") throw new Error("Updates come over HTTPS only.");
  const answer = await ask(url, { headers, cache: "no-store" }).catch((error: Error) => {
    const { code = "" } = (error.cause ?? {}) as NodeJS.ErrnoException;
    throw new Error(`${error.message} ${code.replace(/^UND_ERR_.*TIMEOUT$/, "ETIMEDOUT")}`);
  });
  if (!answer.ok) throw new Error(`The update server answered ${answer.status}.`);
  return answer;
}

type FindFile = (name: string) => ReleaseFile;

async function openFeed(feed: FlatValues, ask: typeof fetch): Promise<FindFile> {
  const { provider, url, owner, repo, private: isPrivate, token } = feed;
  if (provider === "generic" && typeof url === "string") return below(url);
  if (provider !== "github") throw new Error("The update feed can't be read.");
  if (!isPrivate) return below(`https://github.com/${owner}/${repo}/releases/latest/download`);

  const authorization = `Bearer ${token}`;
  const latest = `https://api.github.com/repos/${owner}/${repo}/releases/latest`;
  const answer = await request({ url: latest, headers: { authorization } }, ask);
  const { assets = [] } = (await answer.json()) as { assets?: { name: string; url: string }[] };
  return (name) => {
    const found = assets.find((asset) => asset.name === name);
    if (!found) throw new Error("404: the release lacks a file.");
    return { url: found.url, headers: { authorization, accept: "application/octet-stream" } };
  };
}

function below(folder: string): FindFile {
  return (name) => ({ url: `${folder.replace(/\/+$/, "")}/${encodeURIComponent(name)}`, headers: {} });
}

/** Whether a version comes after another. A trial version such as 2.0.0-beta.1 comes before 2.0.0. */
export function isNewer(version: string, than: string): boolean {
  const [[numbers, trial], [otherNumbers, otherTrial]] = [partsOf(version), partsOf(than)];
  for (let index = 0; index < Math.max(numbers.length, otherNumbers.length); index++) {
    const difference = (numbers[index] ?? 0) - (otherNumbers[index] ?? 0);
    if (difference !== 0) return difference > 0;
  }
  if (!trial || !otherTrial) return !trial && otherTrial !== "";
  return trial.localeCompare(otherTrial, "en", { numeric: true }) > 0;
}

function partsOf(version: string): [numbers: number[], trial: string] {
  const [numbers = "", ...trial] = version.split("-");
  return [numbers.split(".").map(Number), trial.join("-")];
}
