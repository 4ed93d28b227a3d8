import { preventFileDrops } from '../lib/prevent-file-drops.ts'
import { attachFrameNavigation, closest, consume } from './frame-navigation.ts'
import { type MailtoFields, parseMailtoUrl } from './mailto.ts'
import { prepareMessageTables } from './message-tables.ts'

export interface FailedImages {
  count: number
  hosts: { host: string; count: number }[]
}

/** The connection between a message frame and the view around it. */
interface FrameView {
  /** Whether to fit wide content to the pane. Called at every measurement. */
  fits(): boolean
  onWide(isWide: boolean): void
  onFailedImages(failed: FailedImages): void
  onMailLink(fields: MailtoFields): void
  onContextMenu(event: MouseEvent, frame: HTMLIFrameElement): void
}

export interface FrameLayout {
  /** Measures again if the size of the pane or `fits` has changed. */
  resize(): void
  dispose(): void
}

const MAX_CORRECTIONS = 3

/** Keeps a loaded message frame as large as its content, until it is disposed of. */
export function handleFrameLoad(frame: HTMLIFrameElement, view: FrameView): FrameLayout | null {
  const body = frame.contentDocument?.body
  const shell = frame.parentElement
  const pane = frame.closest<HTMLElement>('.live-body')
  if (!body || !shell || !pane) return null

  const { tables, measure } = prepareMessageTables(body)
  const observedElements = [body, ...tables]
  let paneWidth = -1
  let fit = false
  let sizes = new Map<Element, { width: number; height: number }>()

  const resize = (force = false) => {
    // A hidden pane has no width. The message keeps its size until the pane is visible again.
    const width = pane.clientWidth
    if (!width || (!force && width === paneWidth && view.fits() === fit)) return
    paneWidth = width
    fit = view.fits()

    // The message's media queries depend on the width of the frame, so a wider frame can change the measurements.
    let frameWidth = width
    frame.style.width = `${frameWidth}px`
    let measurement = measure(width, fit)
    for (let corrections = 0; measurement.width !== frameWidth && corrections < MAX_CORRECTIONS; corrections++) {
      frameWidth = measurement.width
      frame.style.width = `${frameWidth}px`
      measurement = measure(width, fit)
    }
    for (const element of [frame, shell]) {
      element.style.width = `${measurement.width}px`
      element.style.height = `${measurement.height}px`
    }
    sizes = new Map(observedElements.map((element) => [element, sizeOf(element)]))
    view.onWide(measurement.wide)
  }

  const countImages = () => {
    const failed = failedImages(body)
    // Safari reserves the full size for images that failed to load.
    for (const image of failed) image.style.height = 'fit-content'
    view.onFailedImages(hostsOf(failed))
    resize(true)
  }
  // Delayed to the next animation frame, because many images can load at once, and because an observer must not resize
  // the elements it observes.
  const pendingFrames = new Map<() => void, number>()
  const schedule = (step: () => void) => {
    cancelAnimationFrame(pendingFrames.get(step) ?? 0)
    pendingFrames.set(step, requestAnimationFrame(step))
  }
  const remeasure = () => resize(true)
  const observer = new ResizeObserver(() => {
    if (pane.clientWidth !== paneWidth || observedElements.some((element) => hasChanged(element, sizes.get(element)))) {
      schedule(remeasure)
    }
  })

  const openMailLink = (event: MouseEvent) => {
    const link = closest(event.target, '[data-tavro-mailto]')
    if (!link) return
    consume(event)
    const fields = parseMailtoUrl(link.dataset.tavroMailto!)
    if (fields) view.onMailLink(fields)
  }

  // Browsers copy the colors of the text, and light text can't be read in a document.
  const copyDark = () => {
    const root = body.ownerDocument.documentElement
    root.dataset.tavroCopying = ''
    // The browser copies after all listeners have run.
    setTimeout(() => delete root.dataset.tavroCopying)
  }

  const scroller = frame.closest<HTMLElement>('.reader-scroll')
  const detach = scroller && attachFrameNavigation(frame, scroller, view.onContextMenu)
  const allowFileDrops = preventFileDrops(frame.contentWindow!)
  const controller = new AbortController()
  const { signal } = controller
  for (const name of ['load', 'error'])
    body.addEventListener(name, () => schedule(countImages), { capture: true, signal })
  for (const name of ['click', 'auxclick'] as const) body.addEventListener(name, openMailLink, { signal })
  body.addEventListener('copy', copyDark, { signal })
  countImages()
  for (const element of [pane, ...observedElements]) observer.observe(element, { box: 'border-box' })

  return {
    resize,
    dispose() {
      detach?.()
      allowFileDrops()
      controller.abort()
      observer.disconnect()
      for (const request of pendingFrames.values()) cancelAnimationFrame(request)
    },
  }
}

function sizeOf(element: HTMLElement) {
  return { width: element.offsetWidth, height: element.offsetHeight }
}

function hasChanged(element: HTMLElement, before = { width: 0, height: 0 }): boolean {
  const currentSize = sizeOf(element)
  return Math.abs(currentSize.width - before.width) > 1 || Math.abs(currentSize.height - before.height) > 1
}

function failedImages(body: HTMLElement): HTMLImageElement[] {
  const images = [...body.querySelectorAll<HTMLImageElement>('img[src]:not([data-tavro-non-content-image])')]
  return images.filter((image) => image.complete && !image.naturalWidth)
}

function hostsOf(images: HTMLImageElement[]): FailedImages {
  const hosts = Map.groupBy(images, (image) => {
    const url = URL.parse(image.currentSrc || image.src)
    return url?.protocol === 'https:' ? url.host : 'Embedded image'
  })
  return { count: images.length, hosts: [...hosts].map(([host, { length }]) => ({ host, count: length })) }
}
