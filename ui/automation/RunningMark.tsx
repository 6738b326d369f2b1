export function RunningMark() {
  return (
    <em className="at-work" title="Running now">
      <i className="dot warn pulse" />
      running
    </em>
  )
}
