/*
 * Builds the file tree of Mira's account from sample files and short texts, dated back from the
 * given time. The entries without content, Home and Photos, are folders.
 */
import type { SeedFile } from '../seed.ts'
import { READ_ONLY_RIGHTS } from '../store/files.ts'
import { astrid, mira, type Person } from './people.ts'
import { sampleFile } from './sample-file.ts'

const DAY = 86_400_000

/** Mira's files. Astrid can read those about their home. */
export function sampleFiles(owner: Person, now: Date): SeedFile[] {
  // Subtracts whole days of 24 hours, so a file has the same UTC time of day as now.
  const daysAgo = (days: number) => new Date(now.getTime() - days * DAY)
  // The folder has to end with a slash, since the name is appended directly; an empty folder puts
  // the file at the top level.
  const from = (folder: string, name: string, days: number): SeedFile => {
    const { type, content } = sampleFile(name)
    return { path: `${folder}${name}`, type, modified: daysAgo(days), content: { source: Buffer.from(content) } }
  }
  const text = (path: string, days: number, content: string): SeedFile => {
    return { path, type: path.endsWith('.md') ? 'text/markdown' : 'text/plain', modified: daysAgo(days), content }
  }
  // Compares references, so owner must be the object from people.ts. Everybody else starts without
  // files.
  if (owner !== mira) return []
  // The share is keyed by Astrid's address and is set on Home, not on the files below it.
  return [
    { path: 'Home', modified: daysAgo(4), shareWith: { [astrid.address]: READ_ONLY_RIGHTS } },
    from('Home/Rent/', 'rent-receipt.pdf', 4),
    from('Home/', 'dentist-invoice.pdf', 40),
    text('Home/Radiators.md', 10, '# Radiators\n\n- small room: cold, **valve open**\n- kitchen: fine\n'),
    from('Rowing club/', 'regatta-programme.pdf', 6),
    from('Rowing club/', 'start-list.csv', 6),
    { path: 'Rowing club/Photos', modified: daysAgo(5) },
    from('Pond/', 'path-widths.csv', 12),
    from('Pond/', 'pond-sketch.png', 12),
    from('', 'lake.jpg', 2),
    text('Books to read.txt', 1, 'The Summer Book\nPilgrim at Tinker Creek\nÅret på sjön\n'),
  ]
}
