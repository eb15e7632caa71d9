// The arguments after the script. "--backend" may stand before the command or after it.
export interface CommandLine {
  backend: 'local' | 'api'
  /** "server", "messages search", "connect" … */
  words: string[]
  options: Record<string, string>
}

export function parseCommandLine(args: string[], env: NodeJS.ProcessEnv): CommandLine {
  const words: string[] = []
  const options: Record<string, string> = {}
  for (let index = 0; index < args.length; index++) {
    const argument = args[index]!
    if (!argument.startsWith('--')) {
      words.push(argument)
      continue
    }
    const [name, value] = argument.slice(2).split(/=(.*)/s)
    options[name!] = value ?? args[++index] ?? ''
  }
  const backend = options.backend ?? (env.LETTA_LOCAL_BACKEND_EXPERIMENTAL === '0' ? 'api' : 'local')
  if (backend !== 'local' && backend !== 'api')
    throw new Error(`There is no backend "${backend}": use "local" or "api".`)
  return { backend, words, options }
}
