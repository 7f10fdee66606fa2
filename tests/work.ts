/** How many milliseconds this thread computes for a deed, however busy the machine is otherwise. */
export async function workOf(deed: () => unknown) {
  const before = process.threadCpuUsage();
  await deed();
  const { user, system } = process.threadCpuUsage(before);
  return (user + system) / 1000;
}
