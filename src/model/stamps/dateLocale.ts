const BRITISH_TIME_ZONES = new Set([
  "Europe/London",
  "Europe/Belfast",
  "Europe/Jersey",
  "Europe/Guernsey",
  "Europe/Isle_of_Man",
  "GB",
  "GB-Eire",
]);

/** The locale that dates are shown in; undefined when the browser names no language. */
export function dateLocale(): string | undefined {
  const { languages = [], language } = globalThis.navigator ?? {};
  const first = [...languages, language].find(isLocale);
  // Browsers in Britain often report American English, which would swap day and month.
  if (first && /^en(-us)?$/i.test(first) && BRITISH_TIME_ZONES.has(localTimeZone())) return "en-GB";
  return first;
}

/** On a computer without a language browsers name "C", with which no date can be written. */
function isLocale(name: string | undefined): boolean {
  try {
    return Boolean(name) && Intl.getCanonicalLocales(name).length > 0;
  } catch {
    return false;
  }
}

function localTimeZone(): string {
  return Intl.DateTimeFormat().resolvedOptions().timeZone;
}
