import { spawn } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { openSync, readFileSync, rmSync } from 'node:fs'
import { type AddressInfo, connect, createServer, type Server } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'

/** If a mail server hasn't exited by then, it is killed. */
const EXIT_TIMEOUT_MS = 10_000

interface Daemon {
  name: string
  command: [program: string, ...arguments_: string[]]
  /** A directory for the server, which is deleted when it has stopped. */
  folder: string
  /** The ports that it listens on once it has started. */
  ports: number[]
}

/** Starts a program in the background. The returned function stops it. */
export async function startDaemon({ name, command, folder, ports }: Daemon): Promise<() => Promise<void>> {
  const [program, ...arguments_] = command
  // Some mail servers kill their whole process group when they exit, so each one gets its own.
  const errors = `${folder}/errors`
  const daemon = spawn(program, arguments_, { detached: true, stdio: ['ignore', 'ignore', openSync(errors, 'w')] })
  const kill = () => daemon.kill()
  process.once('exit', kill)

  async function close(): Promise<void> {
    process.off('exit', kill)
    if (daemon.exitCode === null && daemon.signalCode === null) {
      daemon.kill()
      // Cyrus sometimes doesn't exit if a client connects at the same moment.
      const force = setTimeout(() => process.kill(-daemon.pid!, 'SIGKILL'), EXIT_TIMEOUT_MS)
      await once(daemon, 'exit')
      clearTimeout(force)
    }
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
  }

  const isListening = await Promise.all(ports.map(waitForPort))
  if (isListening.every(Boolean)) return close
  const reason = readFileSync(errors, 'utf8')
  await close()
  throw new Error(`${name} does not start. ${reason || 'Only syslog says why.'}`)
}

export async function freePorts(count: number): Promise<number[]> {
  const servers = await Promise.all(Array.from({ length: count }, reservePort))
  const ports = servers.map((server) => (server.address() as AddressInfo).port)
  for (const server of servers) server.close()
  return ports
}

/**
 * Uses a port below the range for outgoing connections. Otherwise one of those could take it before the server starts.
 */
async function reservePort(): Promise<Server> {
  for (;;) {
    const server = createServer().listen(randomInt(11_000, 32_000), '127.0.0.1')
    const isFree = await once(server, 'listening').then(
      () => true,
      () => false,
    )
    if (isFree) return server
  }
}

async function waitForPort(port: number): Promise<boolean> {
  for (let attempt = 0; attempt < 100; attempt++) {
    const socket = connect(port, '127.0.0.1')
    const isConnected = await once(socket, 'connect').then(
      () => true,
      () => false,
    )
    socket.destroy()
    if (isConnected) return true
    await wait(100)
  }
  return false
}
