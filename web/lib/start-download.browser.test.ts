import { expect, test } from 'vitest'
import { startDownload } from './start-download.ts'

test('a double click downloads a file only once', () => {
  const urls: string[] = []
  const record = (event: Event) => {
    event.preventDefault()
    urls.push((event.target as HTMLAnchorElement).hash)
  }
  document.addEventListener('click', record)
  for (const url of ['#invoice', '#invoice', '#receipt']) startDownload({ name: 'scan.pdf', url })
  document.removeEventListener('click', record)
  expect(urls).toEqual(['#invoice', '#receipt'])
})
