// Tells when the computer wakes: logind says so on the system bus. Without a bus it never comes.
import { EventEmitter } from 'node:events'
import { existsSync } from 'node:fs'
import { createInterface } from 'node:readline'
import { controlled } from './controls.ts'
import { findProgram, spawnTethered } from './programs.ts'

const SIGNAL = "type='signal',interface='org.freedesktop.login1.Manager',member='PrepareForSleep'"

export const powerMonitor = new EventEmitter()

powerMonitor.once('newListener', () => {
  const bus = process.env.DBUS_SYSTEM_BUS_ADDRESS || existsSync('/run/dbus/system_bus_socket')
  if (controlled() || !bus || !findProgram('dbus-monitor')) return
  const child = spawnTethered('dbus-monitor', ['--system', SIGNAL])
  child.on('error', () => {})
  // The signal comes twice: true before the sleep, false after it.
  createInterface(child.stdout!).on('line', line => {
    if (line.trim() === 'boolean false') powerMonitor.emit('resume')
  })
})
