/** The shortest plain text of a number rounded to so many digits; never in exponent form. */
export function significantText(value: number, digits = 12): string {
  if (!Number.isFinite(value)) throw new RangeError(`not a finite number: ${value}`);
  if (value === 0) return "0";
  const [mantissa, exponent] = Number(Math.abs(value).toPrecision(digits)).toExponential().split("e");
  const figures = mantissa.replace(".", "");
  const figuresBeforePoint = Number(exponent) + 1;
  const sign = value < 0 ? "-" : "";
  if (figuresBeforePoint <= 0) return `${sign}0.${"0".repeat(-figuresBeforePoint)}${figures}`;
  if (figuresBeforePoint >= figures.length) return sign + figures.padEnd(figuresBeforePoint, "0");
  return `${sign}${figures.slice(0, figuresBeforePoint)}.${figures.slice(figuresBeforePoint)}`;
}
