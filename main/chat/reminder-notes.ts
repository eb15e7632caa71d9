// A reminder's note reaches a companion as the application's own message in its main chat.
import { randomUUID } from 'node:crypto'
import { mainChatId } from '../../bridge/chat/main-chat.ts'
import { pause } from '../system/clock.ts'
import type { MessageRoad } from './message-road.ts'
import { sendMessage } from './turn/send-message.ts'

const ATTEMPTS = 8
const BUSY_WAIT_MS = 15_000

/** Completes once the reply has started. A chat that is working is waited for, for two minutes. */
export async function sendReminderNote(road: MessageRoad, agentId: string, text: string): Promise<void> {
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    road.fences.assertRecoveryAutomationAdmission(agentId)
    const input = { agentId, conversationId: mainChatId(agentId), text, otid: randomUUID(), cwd: '' }
    try {
      await sendMessage(road, input, 'controller')
      return
    } catch (failure) {
      if (!/still working/i.test(String(failure))) throw failure
    }
    await pause(road.live.clock, BUSY_WAIT_MS)
  }
  throw new Error("The agent's main chat stayed busy.")
}
