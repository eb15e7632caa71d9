/** The value of a switch such as `--user-data-dir=FOLDER` on this start's command line; of several the last counts. */
export function commandLineSwitch(name: string): string | undefined {
  const start = `--${name}=`
  return process.argv.findLast(argument => argument.startsWith(start))?.slice(start.length)
}
