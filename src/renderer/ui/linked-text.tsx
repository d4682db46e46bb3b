/** What a service answered, with the addresses in it to be opened. Each shows where it leads. */
export const LinkedText = ({ text }: { text: string }) =>
  text.split(/(https:\/\/\S+)/).map((part, place) =>
    place % 2 === 0 ? (
      part
    ) : (
      <a
        key={part}
        href={part}
        target="_blank"
        rel="noreferrer"
        className="relative text-info hover:underline"
      >
        {URL.parse(part)?.hostname ?? part}
      </a>
    ),
  );
