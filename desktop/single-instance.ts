import { once } from 'node:events'
import { rm } from 'node:fs/promises'
import { connect, createServer, type Server } from 'node:net'
import { join } from 'node:path'

/**
 * Makes this the only one that works with the profile. Where another one does already, that one is told, and this gives
 * nothing: it has to end.
 */
export async function onlyInstance(directory: string, opened: () => void): Promise<Server | undefined> {
  const address = process.platform === 'win32' ? `\\\\.\\pipe\\${directory}\\tavro` : join(directory, 'instance')
  const server = createServer((socket) => {
    socket.on('error', () => {})
    socket.end()
    opened()
  })
  const listen = () => once(server.listen(address), 'listening')
  try {
    await listen()
  } catch {
    if (await isAnswered(address)) return undefined
    // A crash has left it behind.
    await rm(address, { force: true })
    await listen()
  }
  return server.unref()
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
