const STEPS_A_SECOND = 10

/** The keyframes of the marks that move for as long as the agent works. */
const MARKS = new Set(["breathe", "node", "run"])

/**
 * Moves those marks some times a second. They change what has to be painted, and by themselves they would do so for each
 * frame of the screen, which costs half a core for nothing that anybody sees.
 */
export function stepMarks(): void {
  const moving = new Set<Animation>()
  let timer: ReturnType<typeof setInterval> | undefined

  const step = () => {
    // Whoever reads after a change makes the page compute its styles anew.
    for (const mark of moving) if (mark.playState === "idle") moving.delete(mark)
    for (const mark of moving) mark.currentTime = performance.now()
    if (moving.size > 0) return
    clearInterval(timer)
    timer = undefined
  }
  document.addEventListener("animationstart", ({ animationName, target }) => {
    if (!MARKS.has(animationName)) return
    for (const mark of (target as Element).getAnimations({ subtree: true })) {
      if (!(mark instanceof CSSAnimation) || !MARKS.has(mark.animationName)) continue
      mark.pause()
      moving.add(mark)
    }
    timer ??= setInterval(step, 1000 / STEPS_A_SECOND)
  })
}
