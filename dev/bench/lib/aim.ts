/** Prints a figure beside its aim. The benchmark fails if the figure is higher. */
export function checkAim(what: string, figure: number, atMost: number, unit = ''): void {
  const isMet = figure <= atMost;
  const shown = `${figure.toFixed(figure < 10 ? 2 : 0)}${unit}`;
  console.log(`${what.padEnd(26)}${shown} (aim: at most ${atMost}${unit}${isMet ? '' : ', missed'})`);
  if (!isMet) process.exitCode = 1;
}
