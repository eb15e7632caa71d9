// Desktop notifications through `notify-send`, which waits for the person's answer.
import { EventEmitter } from 'node:events'
import type { Notification as ElectronNotification, NotificationConstructorOptions } from 'electron'
import { controlled, note } from './controls.ts'
import { applicationName } from './folders.ts'
import { findProgram, hasSessionBus, spawnTethered } from './programs.ts'

export class Notification extends EventEmitter implements Pick<ElectronNotification, 'show'> {
  /**
   * Filled only in controlled runs, under the number that the note carries, so that a notification
   * can be found again by it.
   */
  static readonly shown = new Map<number, Notification>()
  static #lastId = 0
  readonly options: NotificationConstructorOptions

  static isSupported = () => controlled() || (hasSessionBus() && findProgram('notify-send') !== undefined)

  constructor(options: NotificationConstructorOptions = {}) {
    super()
    this.options = options
  }

  show(): void {
    const { title = '', body = '', icon, silent } = this.options
    // Only a path can be handed to the program; an icon given as a picture is left out.
    const picture = typeof icon === 'string' ? icon : undefined
    if (controlled()) {
      const id = ++Notification.#lastId
      Notification.shown.set(id, this)
      note({ kind: 'notification', id, title, body, icon: picture })
      return
    }
    // Without a session bus or the program nothing is shown, and no event follows.
    if (!Notification.isSupported()) return
    // The desktop reads markup in the text.
    const plain = body.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
    // The `--` keeps a title that begins with a dash from being read as an option.
    const child = spawnTethered('notify-send', [
      `--app-name=${applicationName()}`,
      '--wait',
      '--action=default=Open',
      ...(picture ? [`--icon=${picture}`] : []),
      ...(silent ? [] : ['--hint=string:sound-name:message-new-instant']),
      '--',
      title,
      plain,
    ])
    // An `error` event that nobody listens to would be thrown and could end the application.
    child.on('error', () => {})
    // The program prints the name of the chosen action, and there is just the one, so any output
    // means a click. A `close` still follows when the program ends.
    child.stdout!.once('data', () => this.emit('click', {}))
    child.on('close', () => this.emit('close', {}))
  }
}
