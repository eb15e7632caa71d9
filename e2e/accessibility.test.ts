import { onTestFinished, test } from 'vitest'
import { Application } from './fixture/application.ts'
import { plantChat, plantCompanion } from './fixture/planted-chat.ts'
import { manyNotes, plantMemory } from './fixture/planted-memory.ts'
import { SCREENS, WELCOME } from './fixture/screens.ts'
import { visitScreens } from './fixture/visit.ts'

const onScreen = async () => {}

test('a new person reaches every screen', async () => {
  const application = await Application.start({ env: { TALLOWMERE_SKIP_WELCOME: '' } })
  await visitScreens(application, [...WELCOME, ...SCREENS], { has: [], onScreen })
})

test('a person with a companion reaches every screen', async () => {
  const application = new Application({ env: { BUILT_IN_SCRIPTS: '1' } })
  onTestFinished(() => application.end())
  const store = plantCompanion(application)
  plantMemory(store).commit('Take notes', manyNotes(12, { links: 6 }))
  for (const title of ['The garden', 'The ferry']) plantChat(store, title, 6)
  await application.start()
  await visitScreens(application, SCREENS, { has: ['companion', 'chats', 'memory'], onScreen })
})
