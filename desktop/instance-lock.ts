import { once } from 'node:events'
import { rm } from 'node:fs/promises'
import { connect, createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { lockDirectory } from '../server/vault/directory-lock.ts'

/** The longest path of a Unix socket that macOS supports. Linux allows a few more bytes. */
const MAX_SOCKET_PATH_BYTES = 103
/** How long to wait for the lock. An instance that is starting or quitting holds it, but doesn't accept connections. */
const LOCK_TIMEOUT_MS = 10_000
const RETRY_DELAY_MS = 100

/**
 * Makes this the only instance that uses the profile. If there is another one, it shows its window, and this one gets
 * undefined and has to quit. `onOpen` is called when another instance is started later.
 */
export async function acquireInstanceLock(directory: string, onOpen: () => void): Promise<Server | undefined> {
  const address = process.platform === 'win32' ? `\\\\.\\pipe\\${directory}\\tavro` : join(directory, 'instance')
  if (process.platform !== 'win32' && Buffer.byteLength(address) > MAX_SOCKET_PATH_BYTES)
    throw new Error(`The path of the profile folder is too long: ${directory}`)
  const deadline = Date.now() + LOCK_TIMEOUT_MS
  while (!tryLockDirectory(directory, Date.now() > deadline)) {
    if (await isListening(address)) return undefined
    await setTimeout(RETRY_DELAY_MS)
  }
  const server = createServer((socket) => {
    socket.on('error', () => {})
    socket.end()
    onOpen()
  })
  // If the file system doesn't support locks, there can still be another instance.
  if (await isListening(address)) return undefined
  // After a crash, the old socket still exists.
  await rm(address, { force: true })
  await once(server.listen(address), 'listening')
  return server.unref()
}

function tryLockDirectory(directory: string, isLastTry: boolean): boolean {
  try {
    lockDirectory(directory)
    return true
  } catch (error) {
    if (isLastTry) throw error
    return false
  }
}

async function isListening(address: string): Promise<boolean> {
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
