/*
 * Builds the chat commands and the mod import on the same live state, and joins the callbacks of
 * both into one object for the connection to call.
 */
import type { MessageRoad } from '../chat/message-road.ts'
import type { LettaProgram } from '../runtime/letta-program.ts'
import { Commands } from './commands.ts'
import { ModImports } from './mod-import.ts'

export function createCommands({ road, program }: { road: MessageRoad; program: LettaProgram }) {
  const commands = new Commands(road)
  const modImports = new ModImports({ live: road.live, program })
  return {
    commands,
    modImports,
    forLowerRooms: { ...commands.forLowerRooms, forgetModImport: () => modImports.forgetModImport() },
  }
}
