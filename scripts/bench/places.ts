// What it costs that a reply comes from another computer, and that an account has many of them.
import type { Page } from 'playwright-core'
import { accountWithDesk } from '../../e2e/fixture/account.ts'
import { Application } from '../../e2e/fixture/application.ts'
import { connectComputer } from '../../platform/cloud/fixture/computer.ts'
import type { Figure, Measure } from '../bench.ts'
import { median } from './opening.ts'

/**
 * Compares replies that run in the app with the same replies from another computer, then times the
 * place menu of an account with many computers. Both parts share one account and one running
 * application, and the replies come first, before the other computers are connected. The clocks
 * that matter run inside the page, so that the way between the test driver and the page isn't
 * counted. Every figure is a median over the rounds, beside a reference taken in those same rounds
 * or right next to them.
 */
const PIECES = 1000
const COMPUTERS = 200
const ROUNDS = 9

type Account = Awaited<ReturnType<typeof accountWithDesk>>

export const measure: Measure = async () => {
  const account = await accountWithDesk()
  const application = new Application({ env: account.env })
  try {
    await application.start()
    await application.openMainChat()
    return [...(await replies(application.page, account)), ...(await placeMenu(application.page, account))]
  } finally {
    await application.end()
    await account.end()
  }
}

async function replies(page: Page, { cloud, agentId, desk }: Account): Promise<Figure[]> {
  const here: Reply[] = []
  const there: Reply[] = []
  // In turns, so that both meet the same history and the same load.
  for (let round = 0; round < ROUNDS; round++) {
    for (const [placeId, results] of [
      ['app', here],
      [desk.placeId, there],
    ] as const) {
      cloud.setRuntimeStatus(agentId, 'default', null)
      // Moves the main conversation before the clock starts in reply, so the move itself isn't
      // part of the figure.
      await page.evaluate(([chatId, placeId]) => bridge.moveConversation(chatId, placeId), [
        `main:${agentId}`,
        placeId,
      ] as const)
      // The last word differs for each round and place, for example end-0-app, so text left by an
      // earlier reply can't end the wait.
      results.push(await reply(page, `end-${round}-${placeId}`))
    }
  }
  const of = (results: Reply[], field: keyof Reply) => median(results.map(result => result[field]))
  const reference = (field: keyof Reply) => ({ what: 'the same reply in this app', ms: of(here, field) })
  return [
    {
      what: `${PIECES} pieces from another computer, from Enter to the last on the page`,
      ms: of(there, 'ms'),
      reference: reference('ms'),
      goal: { timesReference: 1.5 },
    },
    {
      what: 'its pushes of rows',
      unit: 'events',
      ms: of(there, 'pushes'),
      reference: reference('pushes'),
      goal: { ms: 50 },
    },
  ]
}

interface Reply {
  ms: number
  pushes: number
}

async function reply(page: Page, lastWord: string): Promise<Reply> {
  // Filling also focuses the box, which is why the key event below can go to the active element.
  await page.getByRole('textbox', { name: /^Message / }).fill(`!stream ${PIECES} 0\n!say ${lastWord}`)
  return page.evaluate(async lastPieces => {
    let pushes = 0
    const finished = Promise.withResolvers<void>()
    // Listens before Enter is pressed, so that no push of this turn is missed.
    const stop = bridge.onEvent(event => {
      if (event.type === 'turn.rows') pushes += 1
      if (event.type === 'turn.finished') finished.resolve()
    })
    const began = performance.now()
    // Pressed from inside the page, so that the start and the end are read from the same clock.
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
    // Looks once per frame for the last streamed word together with the closing word. The typed
    // message holds the closing word but not word1000 in front of it, so its own appearance on the
    // page doesn't end the wait.
    while (!document.body.textContent.includes(lastPieces)) await new Promise(requestAnimationFrame)
    const ms = performance.now() - began
    // The time is already taken; this waits only so that pushes counts the whole turn. If the turn
    // has finished earlier, the promise is resolved and nothing is lost.
    await finished.promise
    stop()
    return { ms, pushes }
  }, `word${PIECES} ${lastWord}`)
}

async function placeMenu(page: Page, { cloud, call, agentId }: Account): Promise<Figure[]> {
  // Begins at 1 because the account's desk is a computer already: 199 more make 200.
  for (let number = 1; number < COMPUTERS; number++) await connectComputer(cloud, call, `computer-${number}`)
  const opened: { first: number; all: number }[] = []
  const bare: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const chip = page.getByRole('button', {
      name: /Where this conversation runs|where it runs\.$|move this conversation\.$/,
    })
    opened.push(
      await chip.evaluate(async (button: HTMLElement, count) => {
        const began = performance.now()
        button.click()
        // Waits at least one frame before it counts, and then until enough rows are there. Both
        // calls measure from the same click, so all includes first.
        const until = async (rows: number) => {
          do await new Promise(requestAnimationFrame)
          while (document.querySelectorAll('[role=menuitem]').length < rows)
          return performance.now() - began
        }
        return { first: await until(10), all: await until(count) }
      }, COMPUTERS),
    )
    await page.keyboard.press('Escape')
    // The old menu must have left the page, or its rows would be counted at once in the next
    // round.
    await page.getByRole('menu').waitFor({ state: 'detached' })

    const began = performance.now()
    await call(`GET /v1/agents/${agentId}/runtime-status?conversation_ids=default`)
    const { body } = await call('GET /v1/environments?limit=100')
    // At 100 a page, 200 computers take two requests. The second needs the last id of the first,
    // so they can't run side by side.
    await call(`GET /v1/environments?limit=100&after=${body.connections.at(-1).id}`)
    bare.push(performance.now() - began)
  }
  // Times the list alone, without drawing the menu, to show how much of the opening goes into
  // getting it.
  const listed = await page.evaluate(
    async ([chatId, rounds]) => {
      const times: number[] = []
      for (let round = 0; round < rounds; round++) {
        const began = performance.now()
        await bridge.listExecutionPlaces(chatId)
        times.push(performance.now() - began)
      }
      return times
    },
    [`main:${agentId}`, ROUNDS] as const,
  )
  const reference = { what: 'its bare calls of the service', ms: median(bare) }
  return [
    {
      what: `opening the place menu with ${COMPUTERS} computers`,
      ms: median(opened.map(({ all }) => all)),
      reference,
      goal: { timesReference: 1.5 },
    },
    { what: 'of that, until its first rows are there', ms: median(opened.map(({ first }) => first)), reference },
    { what: 'of that, getting the list to the page', ms: median(listed), reference },
  ]
}
