/** Whether a text holds what somebody looks for in a list; upper and lower case are alike, and nothing finds all. */
export function searchFor(query: string): (text: string) => boolean {
  const wanted = query.trim().toLowerCase();
  return (text) => text.toLowerCase().includes(wanted);
}
