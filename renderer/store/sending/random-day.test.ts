/*
 * Plays random days of a chat store and checks that its sending loses and repeats nothing. Numbers
 * drawn from the day's seed choose among writing, switching chats, dropped connections, sign-outs
 * and finished turns, while a fake sendMessage refuses, delays, loses or accepts each text and
 * notes its fate in shared sets. After the random steps the connection returns, and those sets are
 * compared with what is still queued. A last, calm part then drains each queue that is left.
 */
import { expect, test } from 'vitest'
import type { SendMessageInput } from '../../../bridge/requests/chat.ts'
import { sampleAgent, sampleChat, sampleExecution, sampleSettings } from '../fixture/bridge.ts'
import { chatting, refusal } from '../fixture/chatting.ts'
import { settled } from '../fixture/store.ts'

/** The same numbers from 0 to 1 for the same seed (mulberry32). */
function randomNumbers(seed: number) {
  let state = seed
  return () => {
    // `| 0` and Math.imul keep the sums in 32 bits; a plain number would grow until its low bits
    // were lost.
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    // `>>> 0` makes the value unsigned, so the result is at least 0 and stays below 1. pick needs
    // that, since 1 would index past its last value.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4_294_967_296
  }
}

// Whatever comes together: each message is somewhere, and none that may have arrived goes out again.
test.each(Array.from({ length: 15 }, (_, index) => index + 1))(
  'no message is lost or sent twice on day %d',
  async seed => {
    const random = randomNumbers(seed)
    // A value given twice is twice as likely: of the four refusals below, 'retry-later' takes
    // half.
    const pick = <Value>(...values: Value[]) => values[Math.floor(random() * values.length)]!
    const written = new Set<string>()
    const mayHaveArrived = new Set<string>()
    const sentAgain: string[] = []
    const underWay = new Set<string>()
    const running = new Set<string>()
    const cloud = { status: 'ready', backend: 'cloud', detail: 'Ruror Oviva', providers: false } as const
    let settings = sampleSettings({ backend: 'cloud', hasLettaSignIn: true })
    let revision = 100
    let made = 0
    let count = 0
    let calm = false

    const sendMessage = async (input: SendMessageInput) => {
      const { text, conversationId, agentId } = input
      // This looks before the text is noted, so a text that was only refused may come again, and
      // one that was accepted or lost may not.
      if (mayHaveArrived.has(text)) sentAgain.push(text)
      underWay.add(text)
      // The wait hangs on the fake clock, so such a call stays under way until some step advances
      // the time.
      if (!calm && random() < 0.4) await new Promise<void>(resolve => clock.after(pick(10, 3000, 30_000), resolve))
      underWay.delete(text)
      // One draw settles the fate: 0.15 is refused, 0.25 is noted as possibly arrived and then
      // throws, 0.7 succeeds. Calm gives 1, which succeeds.
      const end = calm ? 1 : random()
      if (end < 0.2) return refusal(pick('retry-later', 'retry-later', 'destination-required', undefined))(input)
      // It must stand before the throw: a lost answer doesn't tell whether the message arrived.
      mayHaveArrived.add(text)
      if (end < 0.3) throw new Error('Lost.')
      const id = conversationId ?? `made-${made++}`
      running.add(id)
      emit({ type: 'turn.started', conversationId: id })
      return sampleChat(id, { agentId })
    }
    const { get, clock, emit, chat } = await chatting({
      sendMessage,
      getSettings: () => settings,
      getConnection: () => cloud,
      updateSettings: () => settings,
      getConversationExecution: id => sampleExecution(id, { revision: revision++ }),
      listAgents: () => [sampleAgent('anna'), sampleAgent('bert')],
      archiveConversation: () => undefined,
    })
    const connect = (isReady: boolean) =>
      emit({
        type: 'connection',
        state: isReady && settings.hasLettaSignIn ? cloud : { status: 'connecting', backend: 'cloud' },
      })
    const finish = () => {
      // 'c1' is in the draw even when nothing runs, so a turn can also finish in a chat that had
      // none.
      const id = pick(...running, 'c1')
      running.delete(id)
      emit({ type: 'turn.finished', conversationId: id, ...(random() < 0.2 && { error: 'Failed.' }) })
    }
    const execution = (change: Parameters<typeof sampleExecution>[1]) =>
      emit({ type: 'conversation.execution', state: sampleExecution('c1', { revision: revision++, ...change }) })
    const signIn = (hasLettaSignIn: boolean) => {
      if (settings.hasLettaSignIn === hasLettaSignIn) return
      settings = sampleSettings({ backend: 'cloud', hasLettaSignIn, connectionRevision: `r${revision++}` })
      emit({ type: 'settings.updated', settings })
      connect(false)
      connect(true)
    }
    const write = () => {
      const text = `message ${count++}`
      get().setDraft(text)
      void get().send(text)
      const { drafts } = get()
      // A text still in a draft was not taken by send, and the next write may replace it, so only
      // one that left the drafts has to be accounted for.
      if (!Object.values(drafts).includes(text)) written.add(text)
    }

    for (let step = 0; step < 150; step++) {
      // One of twenty steps is drawn, so writing has 3 chances in 20. The call at the end runs
      // only the chosen function.
      pick<() => unknown>(
        write,
        write,
        write,
        finish,
        finish,
        () => clock.advance(pick(100, 5000, 25_000)),
        () => clock.advance(pick(100, 5000, 25_000)),
        () => get().sendQueueNow(),
        () => get().sendQueueNow(),
        () => get().agentId && get().openChat(pick('c1', 'main:anna', null)),
        () => get().agents.length > 0 && void get().selectAgent(pick('anna', 'bert')),
        () => connect(false),
        () => connect(true),
        () => connect(true),
        () => void get().stop(),
        () => execution({ status: pick('blocked', 'confirmed') }),
        () => execution({ requiresDestination: random() < 0.5 }),
        () => void (random() < 0.3 && get().archiveConversation('c1')),
        () => random() < 0.3 && signIn(false),
        () => signIn(true),
      )()
      // In about three steps of ten the next one comes before pending promises have settled, which
      // lets actions overlap.
      if (random() < 0.7) await settled()
    }

    // Signing in comes first, because connect(true) reports ready only while the settings have the
    // sign-in.
    signIn(true)
    connect(false)
    connect(true)
    // Four rounds pass 120,000 ms, well beyond the longest fake delay of 30,000.
    for (let wait = 0; wait < 4; wait++) {
      await settled()
      clock.advance(30_000)
    }
    await settled()
    expect(sentAgain).toEqual([])
    const queued = Object.keys(get().chats).flatMap(id => chat(id).queue.map(({ text }) => text))
    // Texts are numbered and so unique; a shorter set would mean that one message is queued twice.
    expect(queued).toHaveLength(new Set(queued).size)
    const accounted = new Set([...mayHaveArrived, ...queued, ...underWay])
    expect([...written].filter(text => !accounted.has(text))).toEqual([])

    // Nor is anything stuck: with a little help all of it goes.
    calm = true
    for (const id of Object.keys(get().chats)) {
      const agentId = chat(id).queue[0]?.agentId
      if (!agentId) continue
      await get().selectAgent(agentId)
      get().openChat(id.startsWith('new:') ? null : id)
      emit({ type: 'conversation.execution', state: sampleExecution(id, { revision: revision++ }) })
      // The limit of 200 tries turns a stuck queue into a failure that prints the chat, instead of
      // a loop without end.
      for (let tries = 0; chat(id).queue.length > 0; tries++) {
        expect(tries, JSON.stringify(chat(id))).toBeLessThan(200)
        // Removing stands for the person's dismissal; until then an unconfirmed message holds back
        // all that is queued with it.
        for (const message of chat(id).queue) if (message.deliveryUnconfirmed) get().removeQueued(message.id)
        get().sendQueueNow()
        if (id.startsWith('new:')) get().openChat(null)
        await settled()
        // A running chat doesn't send its next message, so each turn has to be ended by hand.
        emit({ type: 'turn.finished', conversationId: id })
        if (id.startsWith('new:')) get().openChat(null)
      }
    }
  },
)
