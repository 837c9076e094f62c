/**
 * Makes a shell run the script that it finds at descriptor 3. If the script were an argument, the machine's
 * list of processes would show it, with the secrets in it. The input stays free for the script.
 */
export const FROM_DESCRIPTOR = 'eval "exec 3<&-; $(cat <&3)"';
