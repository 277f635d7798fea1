/** A mitochondrion, on 88 by 40. */
export const MITOCHONDRION = `<img alt="Mitochondrion" src="data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="88" height="40"><ellipse cx="44" cy="20" rx="42" ry="18" fill="#f4bf6a" stroke="#8a5a12" stroke-width="3"/>
<path d="M12 20c6-14 10 14 16 0s10 14 16 0 10 14 16 0 10 14 16 0" fill="none" stroke="#8a5a12" stroke-width="3"/></svg>`)}">`;

/** A cell with its nucleus, on 640 by 360. */
export const CELL_PICTURE = `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="640" height="360"><rect width="640" height="360" rx="24" fill="#e3f1ee"/>
<ellipse cx="320" cy="180" rx="260" ry="140" fill="#a9d8cf" stroke="#0d6b5e" stroke-width="10"/><circle cx="280" cy="170" r="62" fill="#0d6b5e"/>
<ellipse cx="440" cy="130" rx="44" ry="20" fill="#f4bf6a"/><ellipse cx="440" cy="230" rx="44" ry="20" fill="#f4bf6a"/></svg>`)}`;
