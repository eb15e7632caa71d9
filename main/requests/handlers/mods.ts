/*
 * Answers the page's requests about mods by passing them the services they need. An import takes
 * two requests: choosing a file returns a preview, and confirming sends back a token, with the
 * import context read afresh both times. Switching mods on or off stores the setting, calls
 * forgetModImport and reconnects if the new state asks for it.
 */
import type { Handlers } from '../../../bridge/request.ts'
import type { modRequests } from '../../../bridge/requests/mods.ts'
import { getModsOverview, readModSource } from '../../commands/mods-overview.ts'
import { modsOffState, setModsOffSetting } from '../../commands/mods-switch.ts'
import { chooseFiles } from '../choose-files.ts'
import type { Services } from '../services.ts'

export const modHandlers = ({ live, program, settings, memory, road: { execution }, modImports }: Services) =>
  ({
    getModsOverview: agentId => getModsOverview({ live, program, memory, execution }, modsOffState(program), agentId),
    readModSource: file => readModSource({ live, program, memory }, file),

    async chooseModFile() {
      // A server elsewhere is refused before the person chooses a file.
      const context = modImports.importContext()
      const [path] = await chooseFiles({
        title: 'Choose a mod file',
        properties: ['openFile'],
        filters: [{ name: 'Mod', extensions: ['js', 'mjs', 'ts', 'tsx'] }],
      })
      return path ? modImports.previewModFile(path, context) : null
    },

    confirmModImport: token => modImports.confirmModImport(token, modImports.importContext()),

    async setModsOff(off) {
      const { reason, active } = modsOffState(program)
      // Running work blocks a real change only: with active true and off true the check is
      // skipped. It is skipped for the reason 'environment' too.
      if (reason !== 'environment' && off !== active) await live.running.assertNothingRuns('switching mods on or off')
      const state = setModsOffSetting(settings, program, off)
      modImports.forgetModImport()
      // Not awaited, so the new state is returned before the reconnect has finished.
      if (state.needsRestart) void live.connection.reconnect()
      return state
    },
  }) satisfies Handlers<typeof modRequests>
