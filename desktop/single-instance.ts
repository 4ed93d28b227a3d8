import { once } from 'node:events'
import { rm } from 'node:fs/promises'
import { connect, createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { lockDirectory } from '../server/vault/directory-lock.ts'

/** What an address of this kind can hold, in bytes. */
const LONGEST_ADDRESS = 103
/** One that starts or ends holds the profile and does not listen. */
const PATIENCE = 10_000
const PAUSE = 100

/**
 * Makes this the only one that works with the profile. Where another one does already, that one is told, and this gives
 * nothing: it has to end.
 */
export async function onlyInstance(directory: string, opened: () => void): Promise<Server | undefined> {
  const address = process.platform === 'win32' ? `\\\\.\\pipe\\${directory}\\tavro` : join(directory, 'instance')
  if (process.platform !== 'win32' && Buffer.byteLength(address) > LONGEST_ADDRESS)
    throw new Error(`The path of the profile is too long: ${directory}`)
  const deadline = Date.now() + PATIENCE
  while (!isHeld(directory, Date.now() > deadline)) {
    if (await isAnswered(address)) return undefined
    await setTimeout(PAUSE)
  }
  const server = createServer((socket) => {
    socket.on('error', () => {})
    socket.end()
    opened()
  })
  // Where the disk knows no locks, there can still be another one.
  if (await isAnswered(address)) return undefined
  // A crash has left it behind.
  await rm(address, { force: true })
  await once(server.listen(address), 'listening')
  return server.unref()
}

function isHeld(directory: string, isLastTry: boolean): boolean {
  try {
    lockDirectory(directory)
    return true
  } catch (error) {
    if (isLastTry) throw error
    return false
  }
}

async function isAnswered(address: string): Promise<boolean> {
  const socket = connect(address)
  try {
    await once(socket, 'connect')
    return true
  } catch {
    return false
  } finally {
    socket.destroy()
  }
}
